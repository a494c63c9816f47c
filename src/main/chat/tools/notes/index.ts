/*
 * Builds the five note tools from the same dependencies and adds them to the registry, which
 * throws if a name is already taken.
 */
import type { ChatToolRegistry } from '../registry';
import type { ChatToolDependencies } from '../tool';
import { createNote, deleteNotes, updateNote } from './editing';
import { getNotes, searchNotes } from './reading';

export function registerNoteChatTools(registry: ChatToolRegistry, dependencies: ChatToolDependencies): void {
  for (const tool of [searchNotes, getNotes, createNote, updateNote, deleteNotes])
    registry.register(tool(dependencies));
}
