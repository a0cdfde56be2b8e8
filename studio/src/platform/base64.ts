/** Bytes encoded at once: a multiple of three, so that slices can be joined, and few enough to pass as arguments. */
const SLICE = 32766;

export function uint8ToBase64(bytes: Uint8Array): string {
  const slices: string[] = [];
  for (let start = 0; start < bytes.length; start += SLICE) {
    slices.push(btoa(String.fromCharCode(...bytes.subarray(start, start + SLICE))));
  }
  return slices.join('');
}

export const blobToBase64 = async (blob: Blob): Promise<string> =>
  uint8ToBase64(new Uint8Array(await blob.arrayBuffer()));

export function decodeBase64ToBytes(text: string): Uint8Array<ArrayBuffer> {
  // A plain loop, since `Uint8Array.from` with a function is slow for a photograph.
  const binary = atob(text);
  const bytes = new Uint8Array(binary.length);
  for (let at = 0; at < bytes.length; at++) bytes[at] = binary.charCodeAt(at);
  return bytes;
}
