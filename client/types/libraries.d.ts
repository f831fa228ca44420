// The libraries that the page's head loads as globals.
import * as Three from 'three';
import { gsap as Gsap } from 'gsap';

declare global {
  export import THREE = Three;
  const gsap: typeof Gsap;
}
