/** One piece of text as a model writes it. */
export interface TextChunk {
  text: string;
  messageId?: string;
}

/** What a page gives to a streamed request; the program calls them piece by piece, one of the last two at the end. */
export interface GenerationCallbacks<Result = void> {
  onData: (chunk: TextChunk) => void;
  onThinking?: (state: { isThinking: boolean }) => void;
  onReasoning?: (chunk: TextChunk) => void;
  onTool?: (event: { messageId: string; tool: unknown }) => void;
  onUsage?: (event: { messageId: string; usage: unknown }) => void;
  onComplete: (result: Result) => void;
  onError: (error: Error) => void;
}
