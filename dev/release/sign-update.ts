/**
 * Writes the file that the update feed sends to offer a new AppImage, and signs it:
 *
 *     npm run sign-update -- --image Kelto.AppImage --url https://… --key private.pem --feed feed.json
 *
 * Without --version and --target, the version is that of package.json, and the image is for this
 * system. `openssl genpkey -algorithm ed25519 -out private.pem` makes a key. The command prints the
 * public key in the form that the release settings need.
 */
import { createPrivateKey, createPublicKey, sign } from "node:crypto";
import { readFileSync, statSync, writeFileSync } from "node:fs";
import { parseArgs } from "node:util";
import { sha256File } from "../../src/base/file-digest.ts";
import type { OfferedUpdate, SignedUpdate } from "../../src/platform/system/updater/update-feed.ts";

const text = { type: "string" } as const;
const { values } = parseArgs({
  options: { image: text, url: text, key: text, feed: text, version: text, target: text },
});
const { image, url, key, feed } = values;
if (!image || !key || !feed || URL.parse(url ?? "")?.protocol !== "https:") {
  console.error(
    "Four options are required: --image (the AppImage), --url (the https address where users download it), --key (the file with the private key) and --feed (the file to write).",
  );
  process.exit(2);
}

const privateKey = createPrivateKey(readFileSync(key));
if (privateKey.asymmetricKeyType !== "ed25519") {
  console.error("The key must be an Ed25519 key.");
  process.exit(2);
}
const update: OfferedUpdate = {
  version: values.version ?? (JSON.parse(readFileSync("package.json", "utf8")).version as string),
  target: values.target ?? `${process.platform}-${process.arch}`,
  url: url!,
  sha256: await sha256File(image),
  size: statSync(image).size,
};
const signed = JSON.stringify(update);
const answer: SignedUpdate = {
  signed,
  signature: sign(null, Buffer.from(signed), privateKey).toString("base64"),
};
writeFileSync(feed, `${JSON.stringify(answer)}\n`);
const publicKey = createPublicKey(privateKey).export({ format: "der", type: "spki" });
console.log(`The public key is ${publicKey.toString("base64")}`);
