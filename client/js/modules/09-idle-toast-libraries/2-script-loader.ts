// Adds an optional library to the page while the player runs. The script elements in the head are the record of what
// was asked for, so an address is fetched once, whether it loaded or not.

// Set by the deployment: where the optional libraries lie, and the digest ("sha384-…") of each file by full address.
// A library without a digest never loads.
const RUNTIME_PACKAGE_BASE = 'vendor/optional/';
const RUNTIME_PACKAGE_INTEGRITY: Record<string, string> = {};

function loadScriptOnce(src: string): Promise<void> {
  if ([...document.scripts].some(script => script.getAttribute('src') === src)) return Promise.resolve();
  const integrity = RUNTIME_PACKAGE_INTEGRITY[src];
  if (!integrity) return Promise.reject(new Error(`No integrity value for ${src}`));
  return new Promise((resolve, reject) => {
    const script = document.createElement('script');
    script.async = true;
    script.integrity = integrity;
    script.crossOrigin = 'anonymous';
    script.onload = () => resolve();
    script.onerror = reject;
    script.src = src;
    document.head.append(script);
  });
}
