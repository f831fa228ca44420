declare module 'fft.js' {
  export default class FFT {
    /** A power of two. */
    constructor(size: number);
    /** Writes real and imaginary parts in turn, of the lower half of the spectrum only. */
    realTransform(spectrum: Float64Array, sound: Float64Array): void;
  }
}
