/**
 * Fresh X25519 and ML-KEM-768 keys give one traffic key for each direction; then each side signs, under those
 * keys, everything said so far. Neither a recorded session nor a recorded signature is of use to anyone later.
 */
import { createHash, createPublicKey, diffieHellman, generateKeyPairSync, type KeyObject } from "node:crypto";
import { ml_kem768 } from "@noble/post-quantum/ml-kem.js";
import type { DeviceCertificate, PeerHandshake } from "#core/wsp/engineTypes.ts";
import { hkdf } from "#node/sodium.ts";
import type { Channel, TrafficKeys } from "./channel.ts";
import { CERTIFICATE_BYTES, readCertificate, verifyIdentity } from "./identity.ts";

/**
 * Goes into the traffic keys and into each signed text, so two sides with different values can't
 * complete a handshake.
 */
const PROTOCOL = Buffer.from("corvane-peer-handshake-1");
const X_KEY = 32;
/**
 * The DER header that precedes the 32 raw bytes of an X25519 public key. Only the raw bytes are
 * sent; rawKey cuts the header off and agree puts it back.
 */
const X_PREFIX = Buffer.from("302a300506032b656e032100", "hex");
const WELCOME = Buffer.from("welcome");

const rawKey = (key: KeyObject) => key.export({ format: "der", type: "spki" }).subarray(X_PREFIX.length);

/** Fails for keys of low order, which would make the secret known to everyone. */
function agree(privateKey: KeyObject, raw: Uint8Array): Uint8Array {
  const publicKey = createPublicKey({ key: Buffer.concat([X_PREFIX, raw]), format: "der", type: "spki" });
  return diffieHellman({ privateKey, publicKey });
}

function digest(...parts: Uint8Array[]): Buffer {
  const hash = createHash("sha256");
  for (const part of parts) hash.update(part);
  return hash.digest();
}

function trafficKeys(secrets: Uint8Array[], transcript: Uint8Array, dials: boolean): TrafficKeys {
  const both = hkdf(Buffer.concat(secrets), transcript, PROTOCOL, 64);
  // The halves are named by direction, not by side: what the dialler sends with, the answering
  // side receives with. Swapping them on one side alone would leave both unable to read.
  const [fromDialler, toDialler] = [both.subarray(0, 32), both.subarray(32)];
  return dials ? { send: fromDialler, receive: toDialler } : { send: toDialler, receive: fromDialler };
}

type Role = "dials" | "answers";
/**
 * The role is signed, too, so a proof given while answering can't be used as that of a dialler.
 */
const signedText = (role: Role, transcript: Uint8Array, certificate: Uint8Array) =>
  Buffer.concat([PROTOCOL, Buffer.from(` ${role} `), transcript, certificate]);

function prove({ deviceCert, deviceKeys }: PeerHandshake, role: Role, transcript: Uint8Array): Buffer {
  const signature = deviceKeys.sign(signedText(role, transcript, deviceCert.bytes));
  return Buffer.concat([deviceCert.bytes, signature]);
}

function checkProof(proof: Buffer, role: Role, transcript: Uint8Array): DeviceCertificate {
  // The keys come from the certificate that is being checked. Success therefore shows that the
  // peer holds these keys, not that they belong to somebody known.
  const certificate = readCertificate(proof.subarray(0, CERTIFICATE_BYTES));
  const signature = proof.subarray(CERTIFICATE_BYTES);
  if (!verifyIdentity(certificate, signedText(role, transcript, certificate.bytes), signature))
    throw new Error("The peer did not prove its identity.");
  return certificate;
}

export async function greet(channel: Channel, own: PeerHandshake): Promise<DeviceCertificate> {
  const exchange = generateKeyPairSync("x25519");
  const kem = ml_kem768.keygen();
  const hello = Buffer.concat([rawKey(exchange.publicKey), kem.publicKey]);
  channel.send(hello);
  const answer = await channel.next();
  // The X25519 secret comes first and the ML-KEM one second, here as in answer(): they are joined
  // before the keys are derived, so the order has to agree.
  const secrets = [
    agree(exchange.privateKey, answer.subarray(0, X_KEY)),
    ml_kem768.decapsulate(answer.subarray(X_KEY), kem.secretKey),
  ];
  const transcript = digest(hello, answer);
  // The other side changes to the traffic keys right after its reply, so this has to happen before
  // its proof is read.
  channel.secure(trafficKeys(secrets, transcript, true));
  const proof = await channel.next();
  const peer = checkProof(proof, "answers", transcript);
  // Signs the transcript together with the proof just received, which ties the two proofs to each
  // other. The answering side computes the same digest from its own proof.
  channel.send(prove(own, "dials", digest(transcript, proof)));
  // The answering side checks last. Without this wait, greet would return a session that the peer
  // may be about to refuse.
  const welcome = await channel.next();
  if (!welcome.equals(WELCOME)) throw new Error("The peer did not accept this node.");
  channel.trust();
  return peer;
}

export async function answer(channel: Channel, own: PeerHandshake): Promise<DeviceCertificate> {
  const hello = await channel.next();
  const exchange = generateKeyPairSync("x25519");
  const { cipherText, sharedSecret } = ml_kem768.encapsulate(hello.subarray(X_KEY));
  const secrets = [agree(exchange.privateKey, hello.subarray(0, X_KEY)), sharedSecret];
  const reply = Buffer.concat([rawKey(exchange.publicKey), cipherText]);
  channel.send(reply);
  const transcript = digest(hello, reply);
  channel.secure(trafficKeys(secrets, transcript, false));
  // The answering side proves itself first, so the dialler sends its certificate only to a peer
  // whose proof has held.
  const ownProof = prove(own, "answers", transcript);
  channel.send(ownProof);
  const peer = checkProof(await channel.next(), "dials", digest(transcript, ownProof));
  channel.send(WELCOME);
  channel.trust();
  return peer;
}
