/**
 * If an answer has no `edit` or `write`, Pi starts all its calls at the same moment. Claude would then
 * read a file as it was before the command that it has written first, and could run that once more.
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
