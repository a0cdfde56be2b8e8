// Rules by which pages and the main process make names of files and folders from the author's texts.

/** Names that Windows reserves for devices, with any extension. */
export const WINDOWS_DEVICE_NAME = /^(?:con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i;

/** Turns a text into a file name without characters that a system refuses. The name may be empty. */
export const sanitizeItemName = (name: string, replacement = ''): string =>
  name
    // oxlint-disable-next-line no-control-regex -- Windows refuses them in names
    .replace(/[<>:"/\\|?*\u0000-\u001f]/g, replacement)
    // Most Windows programs can't open a folder whose name ends in a dot.
    .replace(/^\s+|[.\s]+$/g, '')
    .replace(WINDOWS_DEVICE_NAME, '$&_');
