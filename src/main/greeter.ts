/** Shows that a helper process starts, answers and ends, until the first real one takes its place. */
import { parentChannel } from "../platform/parent-channel.ts";

const parent = parentChannel();
parent?.on("message", ({ data }) => parent.postMessage(`Hello ${String(data)}`));
