const HAS_ANIMATION = 0x02;

/** Whether the first bytes of a picture file begin an animated GIF, PNG or WebP. */
export function sniffAnimatedRaster(header: Uint8Array): boolean {
  const text = String.fromCharCode(...header.subarray(0, 8192));
  if (text.startsWith('GIF8')) return isAnimatedGif(text);
  if (text.startsWith('\u0089PNG')) return text.slice(0, text.indexOf('IDAT')).includes('acTL');
  return text.startsWith('RIFF') && text.slice(8, 16) === 'WEBPVP8X' && (header[20]! & HAS_ANIMATION) !== 0;
}

/** Looks for a loop or a frame delay, which stills seldom have: a second frame may lie beyond the first bytes. */
function isAnimatedGif(text: string): boolean {
  if (text.includes('NETSCAPE2.0')) return true;
  // oxlint-disable-next-line no-control-regex -- a frame's control block
  const control = /!\xf9\x04[^]([^]{2})[^]\x00/.exec(text);
  return control !== null && control[1] !== '\0\0';
}
