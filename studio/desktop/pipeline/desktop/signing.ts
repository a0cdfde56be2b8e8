// Authenticode signatures, and a self-signed certificate for authors who have bought none.
import { createHash, generateKeyPair, randomBytes, sign, X509Certificate } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import forge from 'node-forge';
import { calculateCheckSumForPE } from 'pe-library';
import { generateExecutableWithSign, NtExecutable } from 'resedit';
import type { SigningCertificateInfo } from '../../bridge/records.ts';
import { CERTIFICATE_FOLDER, writeCertificateFiles } from '../certificateFiles.ts';
import { messageOf } from '../../unknownValues.ts';

const { asn1, pkcs12, pki } = forge;
const STORE_FILE = 'windows-sign.pfx';
const VALID_YEARS = 10;
/** Windows finds the table of signatures only at a multiple of 8 bytes. */
const SIGNATURE_ALIGNMENT = 8;

/**
 * forge hands DER over as a string with one character per byte. Latin-1 maps each character back
 * to one byte, while UTF-8 would turn every byte above 0x7f into two.
 */
const toBytes = (value: forge.asn1.Asn1): Buffer => Buffer.from(asn1.toDer(value).getBytes(), 'latin1');

export type WindowsSigner = ReturnType<typeof openSigningStore>;

/**
 * Throws unless the store opens with the password and holds both a certificate and a private key.
 * The result carries what `applyWindowsSignature` needs, plus `info` for display.
 */
export function openSigningStore(bytes: Buffer, password: string) {
  const store = decrypt(bytes, password);
  // forge returns an object keyed by bag type, so a type that the store lacks becomes an empty
  // list.
  const bagsOf = (bagType = '') => store.getBags({ bagType })[bagType] ?? [];
  const certificates = bagsOf(pki.oids.certBag);
  // A key may be stored encrypted or plain, and an encrypted one is preferred. The `= {}` leaves
  // `key` undefined when both lists are empty, so that the check below can report it.
  const [{ key } = {}] = [...bagsOf(pki.oids.pkcs8ShroudedKeyBag), ...bagsOf(pki.oids.keyBag)];
  if (!certificates[0]?.cert) throw new Error('证书文件中未找到证书');
  if (!key) throw new Error('证书文件中未找到私钥（请确认导出时包含私钥）');
  // Some stores list the issuer before the certificate that the key belongs to.
  const own = certificates.find(({ cert }) =>
    (cert?.publicKey as forge.pki.rsa.PublicKey | undefined)?.n.equals(key.n),
  );
  // If no certificate shares the key's modulus, the first one in the store is taken.
  const certificateDer = toBytes(pki.certificateToAsn1(own?.cert ?? certificates[0].cert));
  // Node gives the fingerprint as colon-separated capitals, so `AB:CD` becomes `abcd` below, and
  // it puts each part of the subject on its own line.
  const { fingerprint, subject, validTo } = new X509Certificate(certificateDer);
  const info: SigningCertificateInfo = {
    thumbprintSha1: fingerprint.replaceAll(':', '').toLowerCase(),
    subject: subject.replaceAll('\n', ', '),
    notAfter: validTo,
    chainLength: certificates.length,
  };
  return { certificateDer, privateKeyPem: pki.privateKeyToPem(key), info };
}

function decrypt(bytes: Buffer, password: string) {
  try {
    return pkcs12.pkcs12FromAsn1(asn1.fromDer(bytes.toString('latin1')), password);
  } catch (cause) {
    // A wrong password and a file of another kind both end up here, and only the text of the error
    // tells them apart.
    const isLocked = /password/i.test(messageOf(cause));
    throw new Error(isLocked ? '签名证书的密码不正确' : '所选文件不是可用的签名证书（.pfx / .p12）', { cause });
  }
}

export async function applyWindowsSignature(path: string, { certificateDer, privateKeyPem }: WindowsSigner) {
  // The pieces arrive as a bare iterator, which `Array.from` can't walk without this iterable
  // wrapper. They can be read only once.
  const joined = (pieces: Iterator<ArrayBuffer, void>) =>
    Buffer.concat(Array.from({ [Symbol.iterator]: () => pieces }, (piece) => Buffer.from(piece)));
  // Without `ignoreCert`, a program that already carries a signature would be refused.
  const program = NtExecutable.from(await readFile(path), { ignoreCert: true });
  // `digestData` is called again after the program's own digest, for data of the signature itself.
  // This flag tells the calls apart.
  let isProgramDigested = false;
  const signed = await generateExecutableWithSign(
    program,
    {
      getDigestAlgorithm: () => 'sha256',
      getEncryptionAlgorithm: () => 'rsa',
      getCertificateData: () => certificateDer,
      async digestData(pieces) {
        // The first call digests the program. Its `pieces` lack padding that Windows counts, so they aren't used.
        const data = isProgramDigested ? joined(pieces) : signedBytesOf(Buffer.from(program.generate()));
        isProgramDigested = true;
        return createHash('sha256').update(data).digest();
      },
      // `sign` hashes the data itself, so it gets the joined bytes and not a digest.
      signData: async (pieces) => sign('sha256', joined(pieces), privateKeyPem),
      encryptData: () => Promise.reject(new Error('Signatures are made by signData')),
    },
    SIGNATURE_ALIGNMENT,
  );
  // The checksum covers the whole file, so it is computed after the signature is attached. Writing
  // it leaves the signature valid, since `signedBytesOf` skips that field.
  calculateCheckSumForPE(signed, true);
  await writeFile(path, Buffer.from(signed));
}

/** The bytes that a signature covers: all but the checksum and the header entry that points at the signature. */
function signedBytesOf(program: Buffer): Buffer {
  // Offset 60 holds the position of the PE signature, which is followed by 4 signature bytes and a
  // 20-byte file header. With 128 there, `header` is 152 and `checksum` 216.
  const header = program.readUInt32LE(60) + 24;
  const checksum = header + 64;
  const is64Bit = program.readUInt16LE(header) === 0x20b;
  // The entry is the fifth of 8 bytes each in the data directories, which start at 112 in a 64-bit
  // header and at 96 in a 32-bit one: 112 + 32 = 144.
  const entry = header + (is64Bit ? 144 : 128);
  // Fills up to the next multiple of 8: a length of 1001 gets 7 zero bytes, and 1000 gets none.
  const padding = Buffer.alloc(-program.length & (SIGNATURE_ALIGNMENT - 1));
  const parts = [program.subarray(0, checksum), program.subarray(checksum + 4, entry), program.subarray(entry + 8)];
  return Buffer.concat([...parts, padding]);
}

/** Makes a self-signed certificate, in a store with an empty password. */
export async function generateWindowsCertificate(projectRoot: string, commonName: string, fallbackCommonName: string) {
  const keys = await promisify(generateKeyPair)('rsa', {
    modulusLength: 2048,
    publicKeyEncoding: { type: 'spki', format: 'pem' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  });
  // PEM carries the keys from Node, which generates them without blocking the event loop, to
  // forge, which builds the certificate.
  const key = pki.privateKeyFromPem(keys.privateKey);
  const certificate = pki.createCertificate();
  certificate.publicKey = pki.publicKeyFromPem(keys.publicKey);
  // The leading `01` keeps the number positive, as a DER integer whose first bit is set counts as
  // negative.
  certificate.serialNumber = `01${randomBytes(8).toString('hex')}`;
  certificate.validity.notAfter.setFullYear(certificate.validity.notBefore.getFullYear() + VALID_YEARS);
  const name = [
    { name: 'commonName', value: sanitizeDnAscii(commonName) || sanitizeDnAscii(fallbackCommonName) || 'Vantoro Game' },
    { name: 'organizationName', value: 'Vantoro.AI' },
  ];
  certificate.setSubject(name);
  // Issuer and subject are the same, as a self-signed certificate requires.
  certificate.setIssuer(name);
  certificate.setExtensions([
    { name: 'basicConstraints', cA: false },
    { name: 'keyUsage', digitalSignature: true, nonRepudiation: true },
    { name: 'extKeyUsage', codeSigning: true },
    { name: 'subjectKeyIdentifier' },
  ]);
  certificate.sign(key, forge.md.sha256.create());

  const store = toBytes(pkcs12.toPkcs12Asn1(key, certificate, '', { algorithm: '3des' }));
  await writeCertificateFiles(projectRoot, { [STORE_FILE]: store });
  // Reading the new store back checks that it opens, and describes it just as an imported one
  // would be.
  return { path: join(projectRoot, CERTIFICATE_FOLDER, STORE_FILE), ...openSigningStore(store, '').info };
}

/**
 * Keeps printable ASCII without the characters that have a meaning in distinguished names: `A+B,
 * 游戏` becomes `AB`. A name wholly in Chinese becomes empty, and the caller moves on to its
 * fallback.
 */
const sanitizeDnAscii = (name: string): string => name.replace(/[^ -~]|[,+=<>#;"\\]/g, '').trim();
