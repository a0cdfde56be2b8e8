// APK Signature Scheme v2: a block between an archive's entries and its directory, which signs a digest of all the
// rest.
import { createHash, createPublicKey, sign } from 'node:crypto';
import { type FileHandle, open } from 'node:fs/promises';
import { checkAbort } from '../packagingJobs.ts';
import { uint32, writeAt } from './archive.ts';
import { messageOf } from '../../unknownValues.ts';

const APK_SIGNING_BLOCK_MAGIC = Buffer.from('APK Sig Block 42');
const APK_SIGNATURE_SCHEME_V2_BLOCK_ID = 0x7109871a;
const SIGNATURE_RSA_PKCS1_V1_5_WITH_SHA256 = 0x0103;
const CHUNK_SIZE_BYTES = 2 ** 20;
const END_RECORD = { signature: 0x06054b50, size: 22, maxComment: 0xffff };

export interface ReleaseMaterial {
  certDer: Buffer;
  privateKeyPem: string;
}

/** Signs the file in place: only the directory and the end record move. */
export async function signApkV2(path: string, material: ReleaseMaterial, signal?: AbortSignal): Promise<void> {
  const apk = await open(path, 'r+');
  try {
    const { cdOffset, eocdOffset, eocd } = await findZipSections(apk);
    // The digest covers the end record as it is now, pointing at the place where the signing block will start.
    const bounds = [0, cdOffset, eocdOffset, eocdOffset + eocd.length];
    const block = buildApkSigningBlock(buildSignerBlock(await computeApkTopLevelDigest(apk, bounds, signal), material));
    const directory = await readAt(apk, cdOffset, eocdOffset - cdOffset);
    eocd.writeUInt32LE(cdOffset + block.length, 16);
    await writeAt(apk, Buffer.concat([block, directory, eocd]), cdOffset);
    await apk.sync();
  } finally {
    await apk.close();
  }
}

/** Checks the structure of the signing block only, not the signature. */
export async function verifyApkV2(path: string): Promise<{ valid: boolean; error?: string }> {
  const apk = await open(path);
  try {
    const { cdOffset } = await findZipSections(apk);
    if (cdOffset < 32) throw new Error('CD 偏移量过小，不可能包含签名块');
    const foot = await readAt(apk, cdOffset - 24, 24);
    if (!foot.subarray(8).equals(APK_SIGNING_BLOCK_MAGIC)) throw new Error('未检测到 APK Sig Block 42 魔数');
    const start = cdOffset - 8 - Number(foot.readBigUInt64LE());
    if (start < 0) throw new Error('签名块起始位置超出文件头部');
    if (!(await readAt(apk, start, 8)).equals(foot.subarray(0, 8))) throw new Error('签名块头尾尺寸字段不一致');
    return { valid: true };
  } catch (error) {
    return { valid: false, error: messageOf(error) };
  } finally {
    await apk.close();
  }
}

const readAt = async (file: FileHandle, position: number, length: number): Promise<Buffer> =>
  (await file.read(Buffer.alloc(length), 0, length, position)).buffer;

async function findZipSections(apk: FileHandle) {
  const { size } = await apk.stat();
  const tailStart = Math.max(0, size - END_RECORD.size - END_RECORD.maxComment);
  const tail = await readAt(apk, tailStart, size - tailStart);
  for (let at = tail.length - END_RECORD.size; at >= 0; at--) {
    const endsHere = at + END_RECORD.size + tail.readUInt16LE(at + 20) === tail.length;
    if (tail.readUInt32LE(at) !== END_RECORD.signature || !endsHere) continue;
    const [cdSize, cdOffset, eocdOffset] = [tail.readUInt32LE(at + 12), tail.readUInt32LE(at + 16), tailStart + at];
    if (cdOffset + cdSize <= eocdOffset) return { cdOffset, eocdOffset, eocd: tail.subarray(at) };
    const places = `cdOffset: ${cdOffset}, cdSize: ${cdSize}, eocd: ${eocdOffset}`;
    throw new Error(`非法 ZIP 结构: Central Directory 超出边界 (${places})`);
  }
  throw new Error('非法 APK: 未在文件末尾检索到有效的 ZIP EOCD 记录');
}

/** Digests chunks of 1 MB, then the list of their digests. No chunk spans two sections. */
async function computeApkTopLevelDigest(apk: FileHandle, bounds: number[], signal?: AbortSignal): Promise<Buffer> {
  const digestOf = (mark: number, count: number, bytes: Buffer) =>
    createHash('sha256').update(Buffer.of(mark)).update(uint32(count)).update(bytes).digest();
  const chunk = Buffer.allocUnsafe(CHUNK_SIZE_BYTES);
  const digests: Buffer[] = [];
  for (const [section, end] of bounds.slice(1).entries()) {
    for (let at = bounds[section]!; at < end; at += CHUNK_SIZE_BYTES) {
      checkAbort(signal);
      const { bytesRead } = await apk.read(chunk, 0, Math.min(CHUNK_SIZE_BYTES, end - at), at);
      digests.push(digestOf(0xa5, bytesRead, chunk.subarray(0, bytesRead)));
    }
  }
  return digestOf(0x5a, digests.length, Buffer.concat(digests));
}

function prefixLength4(...parts: Buffer[]): Buffer {
  const content = Buffer.concat(parts);
  return Buffer.concat([uint32(content.length), content]);
}

function buildSignerBlock(digest: Buffer, { certDer, privateKeyPem }: ReleaseMaterial): Buffer {
  const listOfOne = (...parts: Buffer[]) => prefixLength4(prefixLength4(...parts));
  const byAlgorithm = (value: Buffer) => listOfOne(uint32(SIGNATURE_RSA_PKCS1_V1_5_WITH_SHA256), prefixLength4(value));
  const signedData = Buffer.concat([byAlgorithm(digest), listOfOne(certDer), prefixLength4()]);
  const publicKey = createPublicKey(privateKeyPem).export({ type: 'spki', format: 'der' });
  const signature = sign('sha256', signedData, privateKeyPem);
  return listOfOne(prefixLength4(signedData), byAlgorithm(signature), prefixLength4(publicKey));
}

function buildApkSigningBlock(signers: Buffer): Buffer {
  const uint64 = (value: number) => uint32(value, 0);
  const pair = Buffer.concat([uint64(4 + signers.length), uint32(APK_SIGNATURE_SCHEME_V2_BLOCK_ID), signers]);
  const size = uint64(pair.length + 8 + APK_SIGNING_BLOCK_MAGIC.length);
  return Buffer.concat([size, pair, size, APK_SIGNING_BLOCK_MAGIC]);
}
