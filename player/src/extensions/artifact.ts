import type { RuntimeVueExtension } from 'vts-runtime-sdk';
import { assertEngineRangeCompatible, type PloqRuntimeExtension, sha256DigestHex } from '#schema';

const ASSET_ADDRESS = /game-asset:\/\/local\/([^\s"'`()\\$]+)/g;

/** Escapes an address for the author's code. A quote or bracket in a folder's name would end the string or `url()`. */
const quoted = (address: string): string =>
  address.replace(/[\s"'`()\\{}]/g, (sign) =>
    /['()]/.test(sign) ? `%${sign.charCodeAt(0).toString(16)}` : encodeURIComponent(sign),
  );

/**
 * Runs the compiled code of an extension and adds its styles to the page. Throws if either was changed after compiling.
 */
export function loadArtifact(
  { id, code, css, digest, engineRange }: PloqRuntimeExtension,
  framework: object,
  addressOf: (assetId: string) => string,
): { code: RuntimeVueExtension; removeStyle: () => void } {
  if (sha256DigestHex(JSON.stringify({ code, css })) !== digest) throw new Error('代码与它的校验值不符，请重新编译');
  assertEngineRangeCompatible(engineRange);
  // Puts real addresses in place of the compiler's placeholders.
  const withAddresses = (text: string) =>
    text.replace(ASSET_ADDRESS, (_, assetId: string) => quoted(addressOf(assetId)));
  // oxlint-disable-next-line typescript/no-implied-eval -- running the author's code is the job
  const extension = new Function('Vue', withAddresses(code))(framework) as Partial<RuntimeVueExtension> | undefined;
  if (
    typeof extension?.id !== 'string' ||
    typeof extension.activate !== 'function' ||
    !Array.isArray(extension.views)
  ) {
    throw new Error('Runtime entry must default-export a RuntimeVueExtension');
  }
  const style = css ? document.head.appendChild(document.createElement('style')) : undefined;
  style?.setAttribute('data-extension', id);
  style?.append(withAddresses(css));
  return { code: extension as RuntimeVueExtension, removeStyle: () => style?.remove() };
}
