import { expect, it, onTestFinished } from "vitest";
import { buildSettings } from "../contract/build-settings.ts";
import { isUploadAddress } from "./upload-address.ts";

it.each([
  { address: "https://storage.example/r?signature=1", inRelease: true, inDevelopment: true },
  { address: "http://192.168.1.1/settings", inRelease: false, inDevelopment: true },
  { address: "https://user:word@storage.example/", inRelease: false, inDevelopment: false },
  { address: "file:///etc/passwd", inRelease: false, inDevelopment: false },
  { address: "storage", inRelease: false, inDevelopment: false },
])("a result may go to $address: $inRelease", ({ address, inRelease, inDevelopment }) => {
  expect(isUploadAddress(address)).toBe(inDevelopment);
  Object.assign(buildSettings, { isPackaged: true });
  onTestFinished(() => void Object.assign(buildSettings, { isPackaged: false }));
  expect(isUploadAddress(address)).toBe(inRelease);
});
