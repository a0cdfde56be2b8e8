// What files and folders may be called. Pages and the main process make names from the author's texts by these rules.

/** Windows keeps them for its devices, whatever the ending. */
export const WINDOWS_DEVICE_NAME = /^(?:con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i;

/** A name that every system can write and open again. Empty when the text holds nothing that can stand in one. */
export const sanitizeItemName = (name: string, replacement = ''): string =>
  name
    // oxlint-disable-next-line no-control-regex -- the systems refuse them in names
    .replace(/[<>:"/\\|?*\u0000-\u001f]/g, replacement)
    // Windows makes a folder that ends in a dot, but opens it no more.
    .replace(/^\s+|[.\s]+$/g, '')
    .replace(WINDOWS_DEVICE_NAME, '$&_');
