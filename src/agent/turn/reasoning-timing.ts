import type { UIMessageChunk } from "ai";

/** Adds to each reasoning part when it began and how long it took, which the page shows. */
export function addReasoningTiming(): TransformStream<UIMessageChunk, UIMessageChunk> {
  const startTimes = new Map<string, number>();
  const timed = (chunk: UIMessageChunk): UIMessageChunk => {
    if (chunk.type !== "reasoning-start" && chunk.type !== "reasoning-end") return chunk;
    const isStart = chunk.type === "reasoning-start";
    const startedAt = isStart ? Date.now() : startTimes.get(chunk.id);
    if (startedAt === undefined) return chunk;
    if (isStart) startTimes.set(chunk.id, startedAt);
    else startTimes.delete(chunk.id);
    const halvex = {
      ...chunk.providerMetadata?.["halvex"],
      startedAt,
      ...(!isStart && { durationMs: Math.max(0, Date.now() - startedAt) }),
    };
    return { ...chunk, providerMetadata: { ...chunk.providerMetadata, halvex } };
  };
  return new TransformStream({ transform: (chunk, out) => out.enqueue(timed(chunk)) });
}
