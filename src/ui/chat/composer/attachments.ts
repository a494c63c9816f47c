import { useMemo } from 'react';
import { isEntryKeptFromAi } from '#shared/kept-from-ai';
import type { ChatAttachmentRef, ChatAttachmentType } from '#shared/records/chat';
import { formatSceneLabelWithSubtitle, positionToNumber } from '#shared/scene-labels';
import { useTexts } from '../../i18n/use-texts';
import { useWholeList } from '../../kit/records/whole-list';
import { useLoreByName } from '../../novel/lore-of-novel';
import { useNovelEditor } from '../../novel/NovelEditorProvider';
import type { NovelStructure } from '../../novel/novel-structure';
import { usePartName } from '../../novel/part-names';

/** The tabs of the attachment picker, in order. */
export const CHAT_ATTACHMENT_TABS = [
  { type: 'loreEntry', label: 'chat.attachments.tabLore' },
  { type: 'note', label: 'chat.attachments.tabNotes' },
  { type: 'scene', label: 'chat.attachments.tabScenes' },
  { type: 'chapter', label: 'chat.attachments.tabChapters' },
  { type: 'act', label: 'chat.attachments.tabActs' },
  { type: 'novel', label: 'chat.attachments.tabNovel' },
] as const satisfies { type: ChatAttachmentType; label: string }[];

export interface AttachmentOption extends ChatAttachmentRef {
  label: string;
  /** Whether the writer hides the entry from the AI. It is not sent then. */
  isHiddenFromAi?: boolean;
}

/** The attachments of the next message, and the functions that change them. */
export interface AttachmentChoice {
  options: AttachmentOption[];
  pinned: readonly ChatAttachmentRef[];
  /** The attachments of the next message only. */
  attached: readonly ChatAttachmentRef[];
  onToggle: (attachment: ChatAttachmentRef) => void;
  /** Undefined where nothing can be pinned. */
  onTogglePin?: (attachment: ChatAttachmentRef) => void;
}

export const isSameAttachment = (one: ChatAttachmentRef, other: ChatAttachmentRef) =>
  one.type === other.type && one.entityId === other.entityId;

export const includesAttachment = (attachments: readonly ChatAttachmentRef[], wanted: ChatAttachmentRef) =>
  attachments.some((attachment) => isSameAttachment(attachment, wanted));

const newestFirst = { field: 'updatedAt', order: 'DESC' } as const;

/** Everything that can be attached from a novel. Without a novel, the novels themselves. */
export function useAttachmentOptions(novelId: string | null, enabled: boolean): AttachmentOption[] {
  const translate = useTexts();
  const nameOf = usePartName();
  const { novelStructure } = useNovelEditor();
  const inNovel = { enabled: enabled && Boolean(novelId) };
  const lore = useLoreByName(enabled ? novelId : null);
  const notes = useWholeList('notes', { filter: { novelId }, sort: newestFirst }, inNovel);
  const novels = useWholeList('novels', { sort: newestFirst }, { enabled: enabled && !novelStructure });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the names change only with the language, which reloads the page
  return useMemo(
    () => [
      ...(lore ?? []).map((entry) => ({
        type: 'loreEntry' as const,
        entityId: entry.id,
        label: entry.name || translate('chat.attachments.unnamedLore'),
        isHiddenFromAi: isEntryKeptFromAi(entry),
      })),
      ...optionsOf('note', notes.data, ({ name }) => name || translate('notes.unnamed')),
      ...(novelStructure ? partsOf(novelStructure, nameOf) : []),
      ...optionsOf(
        'novel',
        novelStructure ? [novelStructure] : novels.data,
        ({ title }) => title || translate('chat.attachments.novelLabel'),
      ),
    ],
    [lore, notes.data, novels.data, novelStructure],
  );
}

const optionsOf = <Row extends { id: string }>(
  type: ChatAttachmentType,
  rows: Row[] = [],
  labelOf: (row: Row, index: number) => string,
): AttachmentOption[] => rows.map((row, index) => ({ type, entityId: row.id, label: labelOf(row, index) }));

/** The parts of a novel as options. Levels that its structure does not use are left out. */
function partsOf({ acts, structureMode }: NovelStructure, nameOf: ReturnType<typeof usePartName>) {
  const titled = (kind: 'act' | 'chapter') => (part: { position?: number; title?: string }, index: number) =>
    [nameOf(kind, positionToNumber(part.position, index)), part.title?.trim()].filter(Boolean).join(': ');
  const includeChapter = structureMode !== 'scenes_only';
  return [
    ...(structureMode === 'acts_chapters_scenes' ? optionsOf('act', acts, titled('act')) : []),
    ...acts.flatMap(({ chapters }) => [
      ...(includeChapter ? optionsOf('chapter', chapters, titled('chapter')) : []),
      ...chapters.flatMap((chapter) =>
        optionsOf('scene', chapter.scenes, ({ position, subtitle }, index) => {
          const number = positionToNumber(position, index);
          return formatSceneLabelWithSubtitle(chapter, { number, subtitle }, { includeChapter, nameOf });
        }),
      ),
    ]),
  ];
}
