// The scene: the pillar field under its orbiting camera, and what the music starts there, ripples and meteors.
import {
  ColorManagement,
  Fog,
  LinearSRGBColorSpace,
  MathUtils,
  type Object3D,
  PerspectiveCamera,
  Plane,
  Raycaster,
  Scene,
  Vector2,
  Vector3,
  WebGLRenderer,
  WebGLRenderTarget,
} from 'three';
import { audioAnalyzer, type TriggerAction } from './analyser';
import { Meteors } from './meteors';
import { Pace } from './pace';
import { Pictures } from './pictures';
import { makeFieldUniforms, PillarField, RIPPLE_COUNT } from './pillars';
import type { Settings } from './settings';
import type { TerrainTheme } from './themes';

// Colours are the numbers that a designer wrote.
ColorManagement.enabled = false;

/** Finer fields than this can be more than a graphics processor bears. */
const SAFE_GRID_SIZE = 1080;
/** Coarser ones than this don't look like a field any more. */
const COARSE_GRID_SIZE = 160;

// Finer than this nobody sees it in a moving picture.
const MAX_PIXEL_RATIO = 1.5;
const MAX_PIXELS = 5_200_000;

const GROUND = new Plane(new Vector3(0, 1, 0));

const random = (from: number, to: number) => from + Math.random() * (to - from);

export class TerrainScene {
  /** Seconds that the scene has run. */
  private time = 0;
  private renderer: WebGLRenderer;
  private scene = new Scene();
  private camera = new PerspectiveCamera(45, 1, 1, 400);
  private fog = new Fog(0, 30, 95);
  private uniforms = makeFieldUniforms();
  private field = new PillarField(this.uniforms);
  private maxGridSize = Infinity;
  private compiled = false;
  private pictures: Pictures;
  private turns = 0;
  private pace = new Pace();
  /** Of the finest picture. */
  private size = new Vector2(1, 1);
  private meteors: Meteors;
  private nextRipple = 0;
  /** Where pulses raise ripples, until it has had its number of them. */
  private pulseAnchor = { x: 0, z: 0, lastTriggerTime: 0, hitsRemaining: 0 };
  private lastAudioMeteor = -Infinity;
  private lastClickMeteor = -Infinity;
  /** What the camera was last placed by; it turns on from there. */
  private view = { cameraAngleX: NaN, cameraAngleY: NaN, cameraDistance: NaN, autoRotateEnabled: false };
  private azimuth = 0;

  constructor(
    private canvas: HTMLCanvasElement,
    context: WebGL2RenderingContext,
    private settings: Settings,
  ) {
    this.renderer = new WebGLRenderer({ canvas, context });
    this.renderer.outputColorSpace = LinearSRGBColorSpace;
    this.pictures = new Pictures(this.renderer, new WebGLRenderTarget(1, 1), () => this.render());
    this.scene.fog = this.fog;
    this.scene.add(this.field.mesh);
    this.meteors = new Meteors(this.scene, (x, z, strength) => this.addRipple(x, z, strength, true));
    audioAnalyzer.onFreqTrigger = (value, _kind, action) => this.onTrigger(value, action);
    canvas.addEventListener('webglcontextlost', () => (this.maxGridSize = SAFE_GRID_SIZE));
    new ResizeObserver(() => this.resize()).observe(canvas);
    this.resize();
    void this.compile();
  }

  private resize() {
    const { clientWidth, clientHeight } = this.canvas;
    const area = Math.max(1, clientWidth * clientHeight);
    const ratio = Math.min(devicePixelRatio, MAX_PIXEL_RATIO, Math.sqrt(MAX_PIXELS / area));
    this.size.set(clientWidth, clientHeight).multiplyScalar(ratio);
    this.camera.aspect = clientWidth / Math.max(1, clientHeight);
    this.camera.updateProjectionMatrix();
  }

  setTheme(theme: TerrainTheme) {
    const { uniforms } = this;
    for (const key of WORKSHOP_THEME_COLOR_KEYS) uniforms[key].value.fromArray(theme[key]);
    uniforms.uGlowIntensity.value = theme.uGlowIntensity;
    this.fog.color.copy(uniforms.uBaseColor1.value);
    this.renderer.setClearColor(this.fog.color);
    this.meteors.setColor(uniforms.uWarmCore.value);
  }

  /** The next frame, `step` seconds after the one before. It's drawn unless an earlier one still is. */
  draw(step: number) {
    this.time += step;
    this.updateField(step);
    this.meteors.update(step);
    this.updateCamera(step);
    if (!this.compiled || !this.pictures.takeTurn()) return;
    if (++this.turns === 2) this.canvas.animate({ opacity: [0, 1] }, 900); // the first one shows
    this.fitNextPicture();
  }

  /** Draws nothing before the next frame. */
  pause() {
    this.pictures.pause();
  }

  private fitNextPicture() {
    const { target, took } = this.pictures;
    const { samples, pixels, pillars } = this.pace.after(took);
    if (target.samples !== samples) {
      target.samples = samples;
      target.dispose();
    }
    target.setSize(Math.max(1, Math.round(this.size.x * pixels)), Math.max(1, Math.round(this.size.y * pixels)));
    const gridSize = Math.min(this.settings.gridSize, this.maxGridSize, this.renderer.capabilities.maxTextureSize);
    this.field.gridSize = Math.min(gridSize, Math.max(COARSE_GRID_SIZE, Math.round(gridSize * pillars)));
  }

  private render() {
    this.field.update(this.renderer);
    this.renderer.render(this.scene, this.camera);
  }

  // Drawn earlier, it would hold the whole page up until then, and the player with it.
  private async compile() {
    const { renderer, scene, camera, field } = this;
    // Reading the compilers' reports would have to wait for them.
    renderer.debug.checkShaderErrors = false;
    // Where the browser can't tell when they're done, the library warns in the console and waits for nothing.
    const tells = renderer.extensions.has('KHR_parallel_shader_compile');
    const compile = (object: Object3D) =>
      tells ? renderer.compileAsync(object, camera) : renderer.compile(object, camera);
    await Promise.all([compile(scene), compile(field.relief)]);
    this.compiled = true;
  }

  private updateField(step: number) {
    const { uniforms, settings } = this;
    const audio = audioAnalyzer.getAudioData(step);
    const idleWave = audioAnalyzer.getIdleWaveIntensity(step);
    uniforms.uTime.value = this.time;
    uniforms.uSubBass.value = audio.subBass;
    uniforms.uBass.value = audio.bass;
    uniforms.uLowMid.value = audio.lowMid;
    uniforms.uMid.value = audio.mid;
    uniforms.uHighMid.value = audio.highMid;
    uniforms.uPresence.value = audio.presence;
    uniforms.uBrilliance.value = audio.brilliance;
    uniforms.uAir.value = audio.air;
    uniforms.uEnergy.value = audio.energy;
    uniforms.uWarmth.value = audio.warmth;
    uniforms.uBrightness.value = audio.brightness;
    uniforms.uSharpness.value = audio.sharpness;
    uniforms.uSmoothness.value = audio.smoothness;
    uniforms.uDensity.value = audio.density;
    uniforms.uIdleWave.value = settings.idleWaveEnabled ? idleWave : 0;
    uniforms.uAudioIntensity.value = settings.audioIntensity;
    uniforms.uResponseRange.value = settings.responseRange;
    uniforms.uPeakEnabled.value = settings.peakColorEnabled ? 1 : 0;
    uniforms.uPeakIntensity.value = settings.peakColorIntensity;
  }

  private updateCamera(step: number) {
    const { view, settings } = this;
    const { cameraAngleX, cameraAngleY, cameraDistance, autoRotateEnabled } = settings;
    if (
      view.cameraAngleX !== cameraAngleX ||
      view.cameraAngleY !== cameraAngleY ||
      view.cameraDistance !== cameraDistance ||
      view.autoRotateEnabled !== autoRotateEnabled
    ) {
      this.view = { cameraAngleX, cameraAngleY, cameraDistance, autoRotateEnabled };
      this.azimuth = cameraAngleX;
    } else if (autoRotateEnabled) {
      this.azimuth = (this.azimuth + settings.autoRotateSpeed * step) % 360;
    }
    const elevation = (90 - cameraAngleY) * MathUtils.DEG2RAD;
    this.camera.position.setFromSphericalCoords(cameraDistance, elevation, this.azimuth * MathUtils.DEG2RAD);
    this.camera.lookAt(0, 0, 0);
  }

  // ---- What the music starts ----

  private onTrigger(value: number, action: TriggerAction) {
    if (action === 'Meteor') this.launchMeteor(Math.min(value * 20, 4));
    else this.pulse(Math.min(value * 40, 8));
  }

  /** Pulses close upon each other raise their ripples around one spot, a handful of them, before the spot moves. */
  private pulse(strength: number) {
    const anchor = this.pulseAnchor;
    const now = performance.now();
    if (now - anchor.lastTriggerTime > 1500 || anchor.hitsRemaining <= 0) {
      anchor.x = random(-25, 25);
      anchor.z = random(-25, 25);
      anchor.hitsRemaining = 5 + Math.floor(random(0, 9));
    }
    anchor.hitsRemaining--;
    anchor.lastTriggerTime = now;
    this.addRipple(anchor.x + random(-4, 4), anchor.z + random(-4, 4), strength, false);
  }

  private addRipple(x: number, z: number, strength: number, meteor: boolean) {
    const ripple = this.uniforms.uRipples.value[this.nextRipple];
    this.nextRipple = (this.nextRipple + 1) % RIPPLE_COUNT;
    ripple.pos.set(x, z);
    Object.assign(ripple, { time: this.time, strength, isActive: 1, rippleType: meteor ? 1 : 0 });
  }

  private launchMeteor(strength: number) {
    if (this.time - this.lastAudioMeteor < audioAnalyzer.meteorTrigger.cooldown / 60) return;
    this.lastAudioMeteor = this.time;
    const angle = random(0, 2 * Math.PI);
    const radius = random(10, 45);
    this.meteors.drop(Math.cos(angle) * radius, Math.sin(angle) * radius, strength);
  }

  /** Drops a meteor onto the ground under a point of the window. */
  triggerMeteorAt(x: number, y: number) {
    const { left, top, width, height } = this.canvas.getBoundingClientRect();
    const point = new Vector2(((x - left) / width) * 2 - 1, 1 - ((y - top) / height) * 2);
    const caster = new Raycaster();
    caster.setFromCamera(point, this.camera);
    const hit = caster.ray.intersectPlane(GROUND, new Vector3());
    if (!hit || this.time - this.lastClickMeteor < 0.3) return;
    this.lastClickMeteor = this.time;
    this.meteors.drop(hit.x, hit.z, 1);
  }
}
