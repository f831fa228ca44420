/**
 * Types for finding the browser, undefined if none is found, and its flags.
 */
export function findChromium(): string | undefined;
export const browserArgs: string[];
