// The key and the self-signed certificate with which the Android packages of a work are signed.
import { createPrivateKey, generateKeyPair, randomBytes, sign, X509Certificate } from 'node:crypto';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { ProjectCertificateInfo } from '../../bridge/records.ts';
import { ownFolder } from '../../project/ownPlaces.ts';
import { readFileBytesIfExists } from '../../project/projectFs.ts';
import { CERTIFICATE_FOLDER, writeCertificateFiles } from '../certificateFiles.ts';
import type { ReleaseMaterial } from './signatureV2.ts';

const KEY_FILE = 'release.key.pk8';
const CERTIFICATE_FILE = 'release.keystore';

/**
 * Reads the project's key and certificate, or makes them if it has none. Phones and stores refuse an update under
 * another certificate, so this throws if only one file is missing, or the settings name a certificate that isn't there.
 */
export async function loadReleaseMaterial(
  projectRoot: string,
  appName: string,
  fingerprint?: string,
): Promise<ReleaseMaterial> {
  const folder = await ownFolder(projectRoot, CERTIFICATE_FOLDER);
  const read = () => Promise.all([KEY_FILE, CERTIFICATE_FILE].map((name) => readFileBytesIfExists(join(folder, name))));
  let [key, certDer] = await read();
  if (!key && !certDer && !fingerprint) {
    await generateProjectCertificateOnMain(projectRoot, appName);
    [key, certDer] = await read();
  }
  const certificate = key && certDer && new X509Certificate(certDer);
  if (!certificate || (fingerprint && certificate.fingerprint256 !== fingerprint)) {
    throw new Error(
      `${CERTIFICATE_FOLDER} 中没有这个作品的发布证书，而用别的证书签名的安装包无法更新已发布的应用。请从备份恢复该文件夹；不再需要更新时，可在签名设置中重新生成证书。`,
    );
  }
  const privateKeyPem = String(key);
  if (!certificate.checkPrivateKey(createPrivateKey(privateKeyPem))) {
    throw new Error(`${CERTIFICATE_FOLDER} 中的私钥与证书不配对，请恢复备份或重新生成发布证书。`);
  }
  return { certDer: certDer!, privateKeyPem };
}

export async function generateProjectCertificateOnMain(
  projectRoot: string,
  appName = 'Vantoro Game',
  validYears = 25,
): Promise<ProjectCertificateInfo> {
  const { publicKey, privateKey } = await promisify(generateKeyPair)('rsa', {
    modulusLength: 2048,
    publicKeyEncoding: { type: 'spki', format: 'der' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  });
  const certDer = buildSelfSignedCertDer(publicKey, privateKey, appName, validYears);
  const certificate = new X509Certificate(certDer);
  await writeCertificateFiles(projectRoot, {
    'release.cert.pem': certificate.toString(),
    [KEY_FILE]: privateKey,
    [CERTIFICATE_FILE]: certDer,
  });
  return {
    keystorePath: `${CERTIFICATE_FOLDER}/${CERTIFICATE_FILE}`,
    keyAlias: 'release',
    keystorePassword: `vts_${randomBytes(6).toString('hex')}`,
    fingerprint: certificate.fingerprint256,
    generatedAt: new Date().toISOString(),
    validYears,
  };
}

const TAG = { integer: 2, bits: 3, oid: 6, text: 0x0c, utcTime: 0x17, time: 0x18, sequence: 0x30, set: 0x31 };
const VERSION_3 = Buffer.from('a003020102', 'hex');
const SHA256_WITH_RSA = Buffer.from('300d06092a864886f70d01010b0500', 'hex');
const DAY_MS = 86_400_000;

function buildSelfSignedCertDer(publicKey: Buffer, privateKeyPem: string, appName: string, validYears: number): Buffer {
  const serial = randomBytes(16);
  // A serial number must be positive, and strict readers refuse a needless leading zero.
  serial[0] = 0x40 | (serial[0]! & 0x3f);
  const attribute = (id: number, value: string) =>
    der(TAG.set, der(TAG.sequence, der(TAG.oid, Buffer.of(0x55, 4, id)), der(TAG.text, Buffer.from(value))));
  const commonName = appName.replace(/[^\w\s-]/g, '').trim() || 'VantoroGame';
  const name = der(TAG.sequence, attribute(6, 'CN'), attribute(10, 'Vantoro'), attribute(3, commonName));
  const validity = der(TAG.sequence, derDay(Date.now()), derDay(Date.now() + validYears * 365 * DAY_MS));
  const facts = der(
    TAG.sequence,
    VERSION_3,
    der(TAG.integer, serial),
    SHA256_WITH_RSA,
    name,
    validity,
    name,
    publicKey,
  );
  return der(TAG.sequence, facts, SHA256_WITH_RSA, der(TAG.bits, Buffer.of(0), sign('sha256', facts, privateKeyPem)));
}

function derDay(time: number): Buffer {
  const text = `${new Date(time).toISOString().slice(0, 10).replaceAll('-', '')}000000Z`;
  return text < '2050' ? der(TAG.utcTime, Buffer.from(text.slice(2))) : der(TAG.time, Buffer.from(text));
}

function der(tag: number, ...items: Buffer[]): Buffer {
  const content = Buffer.concat(items);
  const lengthBytes: number[] = [];
  for (let rest = content.length; rest > 0; rest >>= 8) lengthBytes.unshift(rest & 0xff);
  const length = content.length < 0x80 ? [content.length] : [0x80 | lengthBytes.length, ...lengthBytes];
  return Buffer.concat([Buffer.of(tag, ...length), content]);
}
