/**
 * Pi runs the calls of an answer one after the other only if one of them is `edit` or `write`
 * (`executionMode`). Otherwise it starts all at once, and `read` could show a file as it was before
 * the command in front of it. Claude would then run that command once more.
 */
interface Tool {
  execute(...call: unknown[]): Promise<unknown>;
}

const commands = new Set<Promise<unknown>>();

export const asCommand = <Given extends Tool>(tool: Given): Given => ({
  ...tool,
  execute(...call) {
    const result = tool.execute(...call).finally(() => commands.delete(result));
    commands.add(result);
    return result;
  },
});

/** Pi starts the calls in their order, so these are the commands that Claude has written before. */
export const afterCommands = <Given extends Tool>(tool: Given): Given => ({
  ...tool,
  async execute(...call) {
    await Promise.allSettled(commands);
    return tool.execute(...call);
  },
});
