/** The helper program that answers in place of the warehouse process. */
import { parentChannel } from "../platform/parent-channel.ts";

const parent = parentChannel();
parent?.on("message", ({ data }) => parent.postMessage(`Hello ${String(data)}`));
