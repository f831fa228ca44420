declare module 'music-tempo/dist/node/FFT.js' {
  const FFT: {
    /** Turns the real and imaginary parts, a power of two of each, into magnitudes, left in `real`. */
    getSpectrum(real: Float64Array, imaginary: Float64Array): void;
  };
  export default FFT;
}
