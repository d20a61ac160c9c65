/**
 * Reads the update feed: one small record about the newest version. The application's maker signs
 * it, so neither the server nor anybody on the network can offer another update.
 */
import { createPublicKey, type KeyObject, verify } from "node:crypto";
import parseVersion from "semver/functions/parse.js";
import { getEncrypted, UpdateError } from "./encrypted-request.ts";

/** Where updates come from. */
export interface UpdateFeedSettings {
  readonly url: string;
  /** The Ed25519 public key of the application's maker: SPKI in base64. */
  readonly publicKey: string;
}

/**
 * The feed's response. `signature` is made from the UTF-8 bytes of `signed`, and written in base64.
 * @public
 */
export interface SignedUpdate {
  readonly signed: string;
  readonly signature: string;
}

/** The content of the signed text, which is JSON. */
export interface OfferedUpdate {
  readonly version: string;
  /** The system and processor that the update is for, such as "linux-x64". */
  readonly target: string;
  readonly url: string;
  /** Hash of the file, in hexadecimal digits. */
  readonly sha256: string;
  readonly size: number;
}

export interface UpdateFeed {
  /** Resolves to the newest version if it is for this system and newer than the running one. */
  findUpdate(): Promise<OfferedUpdate | undefined>;
}

const MAX_ANSWER_BYTES = 64 * 1024;
const ANSWER_MS = 30_000;

/** Fails when the settings are malformed. */
export function createUpdateFeed(
  settings: UpdateFeedSettings,
  running: { readonly version: string; readonly target: string },
): UpdateFeed {
  if (URL.parse(settings.url)?.protocol !== "https:") {
    throw new Error("The address of the update feed must begin with https:");
  }
  const publicKey = readPublicKey(settings.publicKey);
  return {
    async findUpdate() {
      const signed = checkSignature(await readAnswer(settings.url), publicKey);
      const update = parse(signed) as Partial<OfferedUpdate> | null;
      return isUpdate(update) &&
        update.target === running.target &&
        isNewer(update.version, running.version)
        ? update
        : undefined;
    },
  };
}

/**
 * Compares two semantic versions. Returns false if one of them is not valid. Ignores build
 * metadata, as in 1.2.3+45.
 */
export function isNewer(version: string, than: string): boolean {
  return parseVersion(than) !== null && parseVersion(version)?.compare(than) === 1;
}

function readPublicKey(text: string): KeyObject {
  const key = createPublicKey({ key: Buffer.from(text, "base64"), format: "der", type: "spki" });
  if (key.asymmetricKeyType === "ed25519") return key;
  throw new Error("The key of the update feed must be an Ed25519 key");
}

async function readAnswer(url: string): Promise<string> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  try {
    for await (const chunk of await getEncrypted(url, { signal: AbortSignal.timeout(ANSWER_MS) })) {
      size += chunk.length;
      if (size > MAX_ANSWER_BYTES) throw notGenuine();
      chunks.push(chunk);
    }
  } catch (cause) {
    if (cause instanceof UpdateError) throw cause;
    const message = "The update server's reply was incomplete or too slow. Please retry.";
    throw new UpdateError(message, { cause });
  }
  return Buffer.concat(chunks).toString();
}

/** Returns the signed text. Nothing in it is used before this check. */
function checkSignature(answer: string, publicKey: KeyObject): string {
  const { signed, signature } = Object(parse(answer)) as Partial<Record<string, unknown>>;
  const isGenuine =
    typeof signed === "string" &&
    typeof signature === "string" &&
    verify(null, Buffer.from(signed), publicKey, Buffer.from(signature, "base64"));
  if (!isGenuine) throw notGenuine();
  return signed;
}

const notGenuine = () =>
  new UpdateError("The update server's answer is not signed by the maker of this application.");

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

const isUpdate = (value: Partial<OfferedUpdate> | null | undefined): value is OfferedUpdate =>
  typeof value?.version === "string" &&
  typeof value.url === "string" &&
  typeof value.sha256 === "string" &&
  Number.isSafeInteger(value.size);
