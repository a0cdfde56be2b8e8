// Manifests and resource tables refer to their texts by index, in a string pool at their start. Replacing texts there,
// and the version code and package name elsewhere, turns the base into another app.

const CHUNK = { pool: 0x0001, table: 0x0002, element: 0x0102, attributeIds: 0x0180, package: 0x0200, type: 0x0201 };
const VERSION_CODE_ID = 0x0101021b;
const XML_HEADER = 0x80003;
const POOL_HEADER_SIZE = 28;
const UTF8_FLAG = 0x100;
const PACKAGE_HEADER_SIZE = 288;
/** Names of components, which stay: they must match the classes in the base's code. */
const COMPONENT = /(?:Activity|Service|Receiver|Provider)$/;

export function patchAxmlStrings(manifest: Buffer, replacements: [find: string, put: string][]): Buffer {
  if (manifest.length < 8 + POOL_HEADER_SIZE || manifest.readUInt32LE(0) !== XML_HEADER) {
    throw new Error('不是合法的 Android 二进制清单文件 (AXML)');
  }
  if (manifest.readUInt16LE(8) !== CHUNK.pool) throw new Error('AXML 偏移量 8 处未找到 ResStringPool');
  if (isUtf8(manifest, 8)) throw new Error('当前 AXML 字符串池为 UTF-8 编码，预期标准 UTF-16');
  const replace = (text: string, [find, put]: [string, string]) =>
    text === find || text.startsWith(`${find}.`) ? put + text.slice(find.length) : text;
  return withPool(manifest, 8, (text) => (COMPONENT.test(text) ? text : replacements.reduce(replace, text)));
}

/** Writes the number by which devices and stores tell a newer package. It stands in the manifest's first element. */
export function writeVersionCode(manifest: Buffer, versionCode: number): void {
  let name = -1;
  for (let at = 8; at + 8 <= manifest.length; at += manifest.readUInt32LE(at + 4)) {
    const chunk = manifest.subarray(at, at + manifest.readUInt32LE(at + 4));
    const type = chunk.readUInt16LE(0);
    if (type === CHUNK.attributeIds) {
      const ids = Array.from({ length: chunk.length / 4 - 2 }, (_, index) => chunk.readUInt32LE(8 + 4 * index));
      name = ids.indexOf(VERSION_CODE_ID);
    }
    if (type !== CHUNK.element) continue;
    const [start, size, count] = [chunk.readUInt16LE(24), chunk.readUInt16LE(26), chunk.readUInt16LE(28)];
    const attributes = Array.from({ length: count }, (_, index) => 16 + start + size * index);
    const found = attributes.find((attribute) => chunk.readUInt32LE(attribute + 4) === name);
    if (found !== undefined) chunk.writeInt32LE(versionCode, found + 16);
    return;
  }
}

export function patchArscStrings(
  table: Buffer,
  names: { oldAppName: string; newAppName: string; newPackageName?: string },
): Buffer {
  if (table.readUInt16LE(0) !== CHUNK.table) throw new Error('不是合法的 Android 二进制资源表文件 (resources.arsc)');
  const pool = table.readUInt16LE(2);
  if (table.readUInt16LE(pool) !== CHUNK.pool) throw new Error('resources.arsc 未找到全局 ResStringPool');
  if (!isUtf8(table, pool)) throw new Error('resources.arsc 的全局字符串池不是 UTF-8 编码');
  const patched = withPool(table, pool, (text) => (text === names.oldAppName ? names.newAppName : text));
  if (names.newPackageName) {
    const field = pool + patched.readUInt32LE(pool + 4) + 12;
    patched.fill(0, field, field + 256).write(names.newPackageName, field, 256, 'utf16le');
  }
  return patched;
}

const isUtf8 = (bytes: Buffer, pool: number): boolean => (bytes.readUInt32LE(pool + 16) & UTF8_FLAG) !== 0;

/** Returns a copy of the file with changed texts in its pool. Styles stay byte for byte. */
function withPool(file: Buffer, start: number, change: (text: string) => string): Buffer {
  const pool = file.subarray(start, start + file.readUInt32LE(start + 4));
  const [count, styleCount, oldStylesStart] = [pool.readUInt32LE(8), pool.readUInt32LE(12), pool.readUInt32LE(24)];
  const encode = isUtf8(pool, 0) ? encodeUtf8 : encodeUtf16;
  const texts = readStrings(pool).map((text) => encode(change(text)));

  const head = Buffer.from(pool.subarray(0, POOL_HEADER_SIZE + 4 * (count + styleCount)));
  let length = 0;
  for (const [index, text] of texts.entries()) {
    head.writeUInt32LE(length, POOL_HEADER_SIZE + 4 * index);
    length += text.length;
  }
  const data = Buffer.concat(texts, Math.ceil(length / 4) * 4);
  const styles = styleCount > 0 && oldStylesStart > 0 ? pool.subarray(oldStylesStart) : Buffer.alloc(0);
  head.writeUInt16LE(POOL_HEADER_SIZE, 2);
  head.writeUInt32LE(head.length + data.length + styles.length, 4);
  head.writeUInt32LE(head.length, 20);
  head.writeUInt32LE(styleCount > 0 ? head.length + data.length : 0, 24);

  const result = Buffer.concat([file.subarray(0, start), head, data, styles, file.subarray(start + pool.length)]);
  result.writeUInt32LE(result.length, 4);
  return result;
}

function readStrings(pool: Buffer): string[] {
  const width = isUtf8(pool, 0) ? 1 : 2;
  const longMark = 1 << (8 * width - 1);
  return Array.from({ length: pool.readUInt32LE(8) }, (_, index) => {
    let at = pool.readUInt32LE(20) + pool.readUInt32LE(POOL_HEADER_SIZE + 4 * index);
    const readUnit = () => pool.readUIntLE((at += width) - width, width);
    const readLength = () => {
      const first = readUnit();
      return first & longMark ? ((first ^ longMark) << (8 * width)) | readUnit() : first;
    };
    const units = readLength();
    const bytes = width === 1 ? readLength() : units * 2;
    return pool.toString(width === 1 ? 'utf8' : 'utf16le', at, at + bytes);
  });
}

function encodeUtf16(text: string): Buffer {
  return Buffer.from(`${String.fromCharCode(text.length)}${text}\0`, 'utf16le');
}

function encodeUtf8(text: string): Buffer {
  const bytes = Buffer.from(text);
  const encodeUtf8Len = (length: number) => (length < 0x80 ? [length] : [0x80 | (length >> 8), length & 0xff]);
  return Buffer.from([...encodeUtf8Len(text.length), ...encodeUtf8Len(bytes.length), ...bytes, 0]);
}

/** The files of the launcher icon. Empty if the table can't be read. */
export function findLauncherIconResourcePaths(table: Buffer): string[] {
  const chunkAt = (bytes: Buffer, start: number) => bytes.subarray(start, start + bytes.readUInt32LE(start + 4));
  const paths = new Set<string>();
  try {
    const pool = chunkAt(table, table.readUInt16LE(2));
    const resources = chunkAt(table, table.readUInt16LE(2) + pool.length);
    if (resources.length < PACKAGE_HEADER_SIZE || resources.readUInt16LE(0) !== CHUNK.package) return [];
    const values = readStrings(pool);
    const names = readStrings(chunkAt(resources, resources.readUInt32LE(276)));
    for (let at = resources.readUInt32LE(268); at + 8 <= resources.length;) {
      const chunk = chunkAt(resources, at);
      if (chunk.length === 0) break;
      at += chunk.length;
      if (chunk.readUInt16LE(0) !== CHUNK.type) continue;
      for (const { name, value } of textEntries(chunk)) {
        const path = values[value] ?? '';
        if (/^ic_launcher(?:_round)?$/.test(names[name] ?? '') && /\.(?:png|webp|xml)$/.test(path)) paths.add(path);
      }
    }
    return [...paths];
  } catch (error) {
    console.warn('[findLauncherIconResourcePaths] 解析异常:', error);
    return [];
  }
}

/** Lists the entries whose value is a single text, with the pool indexes of their names and texts. */
function* textEntries(chunk: Buffer): Generator<{ name: number; value: number }> {
  const [COMPLEX, TEXT] = [0x0001, 0x03];
  for (let index = 0; index < chunk.readUInt32LE(12); index++) {
    const offset = chunk.readInt32LE(chunk.readUInt16LE(2) + 4 * index);
    const entry = chunk.readUInt32LE(16) + offset;
    if (offset < 0 || entry + 16 > chunk.length || chunk.readUInt16LE(entry + 2) & COMPLEX) continue;
    if (chunk[entry + 11] === TEXT)
      yield { name: chunk.readUInt32LE(entry + 4), value: chunk.readUInt32LE(entry + 12) };
  }
}
