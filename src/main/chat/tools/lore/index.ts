/*
 * Registers the lore tools of the chat: those for entries, for custom fields and for the options
 * of dropdown fields. Each imported tool is a function that takes the dependencies, and its result
 * goes into the registry.
 */
import type { ChatToolRegistry } from '../registry';
import type { ChatToolDependencies } from '../tool';
import {
  batchUpdateLoreEntries,
  createLoreEntry,
  deleteLoreEntry,
  setLoreEntryDetails,
  updateLoreEntry,
} from './entries';
import { createLoreField, deleteLoreField, getLoreField, listLoreFields, updateLoreField } from './fields';
import {
  createLoreFieldOption,
  deleteLoreFieldOption,
  reorderLoreFieldOptions,
  updateLoreFieldOption,
} from './options';
import { getLoreEntry, listLoreEntries, searchLoreEntries } from './reading';

export function registerLoreChatTools(registry: ChatToolRegistry, dependencies: ChatToolDependencies): void {
  // A lore tool has to be in this list to be registered here; exporting it is not enough.
  const tools = [
    searchLoreEntries,
    listLoreEntries,
    getLoreEntry,
    listLoreFields,
    getLoreField,
    createLoreEntry,
    updateLoreEntry,
    deleteLoreEntry,
    createLoreField,
    updateLoreField,
    deleteLoreField,
    createLoreFieldOption,
    updateLoreFieldOption,
    deleteLoreFieldOption,
    reorderLoreFieldOptions,
    setLoreEntryDetails,
    batchUpdateLoreEntries,
  ];
  for (const tool of tools) registry.register(tool(dependencies));
}
