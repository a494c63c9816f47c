/*
 * Reports a lore change together with the active novel and its series, and sends nothing when the
 * call has no listener.
 */
import type { LoreChangedEvent } from '#shared/records/events';
import type { ToolCall } from '../tool';
import { seriesOfNovel } from './scope';

export function tellLoreChange(
  call: ToolCall,
  entity: LoreChangedEvent['entity'],
  action: LoreChangedEvent['action'],
  ids: string[],
): void {
  call.onLoreChanged?.({ novelId: call.novelId, seriesId: seriesOfNovel(call), entity, action, ids });
}
