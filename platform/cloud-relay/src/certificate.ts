import { execFile } from "node:child_process";
import { createPrivateKey, X509Certificate } from "node:crypto";
import { mkdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";

export interface Certificate {
  readonly key: string;
  readonly cert: string;
  /** The file that callers must trust. */
  readonly certFile: string;
}

export async function readCertificate(keyFile: string, certFile: string): Promise<Certificate> {
  const [key, cert] = await Promise.all([readFile(keyFile, "utf8"), readFile(certFile, "utf8")]);
  return { key, cert, certFile };
}

/**
 * The folder's own certificate for this machine, made at the first start, and again when it has run out or a start was
 * killed while it was made.
 */
export async function ownCertificate(folder: string): Promise<Certificate> {
  const keyFile = join(folder, "relay.key");
  const certFile = join(folder, "relay.crt");
  const existing = await readCertificate(keyFile, certFile).catch(() => null);
  if (existing && isUsable(existing)) return existing;
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await promisify(execFile)("openssl", [
    ...["req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes"],
    ...["-days", "825", "-subj", "/CN=Vantorel local relay"],
    ...["-addext", "subjectAltName=DNS:localhost,IP:127.0.0.1"],
    ...["-keyout", keyFile, "-out", certFile],
  ]);
  return readCertificate(keyFile, certFile);
}

function isUsable({ key, cert }: Certificate): boolean {
  try {
    const certificate = new X509Certificate(cert);
    return certificate.checkPrivateKey(createPrivateKey(key)) && Date.parse(certificate.validTo) > Date.now();
  } catch {
    return false;
  }
}
