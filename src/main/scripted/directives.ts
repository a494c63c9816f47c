const commands = {
  'rename-seeded-note': 'renameSeededNote',
  'create-outline': 'createOutline',
  'split-scenes': 'splitScenesToChapters',
  'idea-to-novel': 'ideaToNovel',
  'create-beats': 'createSceneBeats',
} as const;

/** Commands in a chat message that make the scripted model call tools. */
export type E2ECommandKind = (typeof commands)[keyof typeof commands];

export function parseE2ECommand(text: string): E2ECommandKind | null {
  const named = Object.entries(commands).find(([directive]) => text.includes(`[e2e-tool:${directive}]`));
  return named?.[1] ?? null;
}

const DEFAULT_DELAY_MS = 20;

/** The delays with which the scripted model writes, in milliseconds. */
export function parseE2EStreamConfig(text: string) {
  const delay = (name: string) =>
    Number(new RegExp(`\\[e2e-chat:${name}=(\\d+)\\]`, 'i').exec(text)?.[1] ?? DEFAULT_DELAY_MS);
  return { firstChunkDelay: delay('first-chunk-delay'), chunkDelay: delay('chunk-delay') };
}

/** The text without the directives for delays. */
export function stripE2EDirectives(text: string): string {
  return text.replace(/\[e2e-chat:(?:first-)?chunk-delay=\d+\]/gi, '').trim();
}
