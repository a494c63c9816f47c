/*
 * Shows the full text of one search hit in a card, rendered through a portal. The entity type of
 * the hit picks the preview for a note, a lore entry or a chat. Each preview hands a shared
 * popover its title, query key, loader, button action and a function that renders what was loaded.
 * The popover runs the query and shows a loading indicator, an error or the content. The button
 * does not depend on the query, so a hit can be opened while its text is still loading or after
 * loading has failed.
 */
import { Alert, Box, Button, Divider, Portal, Stack, Typography } from '@mui/material';
import { useQuery } from '@tanstack/react-query';
import { type ReactNode, useEffect, useRef } from 'react';
import { useNotify } from 'react-admin';
import { docToPlainText, type EditorDocument, richTextToPlainText } from '#shared/documents/index';
import type { LoreEntryFieldValue } from '#shared/records/lore';
import type { ChatSearchHit, EntitySearchHit, LoreSearchHit, NoteSearchHit } from '#shared/records/search';
import { ChatMessageMarkdown } from '../chat/message/ChatMessageMarkdown';
import { chatRoleLabel } from '../chat/role-label';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';
import { messageOf } from '../kit/errors';
import { useNovelSidebar } from '../kit/frame/NovelSidebarProvider';
import { LoadingIndicator } from '../kit/lists/LoadingIndicator';
import { type DetailContent, textIn } from '../lore/custom-details';
import { CardBesideSidebar } from '../novel/CardBesideSidebar';
import { useBranchLabel } from './branch-label';

interface PreviewProps<Hit> {
  hit: Hit;
  onClose: () => void;
}

/** The full text of a hit, with a button that opens it for editing. */
export const SearchResultPreview = (props: PreviewProps<EntitySearchHit>) => (
  <Portal>
    <HitPreview {...props} />
  </Portal>
);

/**
 * The checks narrow the union, so each preview receives its own hit type. Whatever is neither a
 * note nor lore falls through to the chat preview, so a further entity type needs its own check
 * before the last line.
 */
function HitPreview({ hit, onClose }: PreviewProps<EntitySearchHit>) {
  if (hit.entityType === 'note') return <NoteSearchPreview hit={hit} onClose={onClose} />;
  if (hit.entityType === 'lore') return <LoreSearchPreview hit={hit} onClose={onClose} />;
  return <ChatSearchPreview hit={hit} onClose={onClose} />;
}

const usePreviewTexts = () => useTexts('search.sidebar.preview');

interface SearchPreviewPopoverProps<Data> {
  title: string;
  subtitle: string;
  onClose: () => void;
  action: { label: string; run: () => void };
  /**
   * May resolve to null. The card then shows its title and button without any content, because
   * `children` is called only with a truthy result.
   */
  load: () => Promise<Data | null>;
  /**
   * Must name everything that `load` depends on, since hits with equal keys share one cached
   * answer. The key starts with the resource, so invalidating `['notes']` also reaches the
   * previews of notes.
   */
  queryKey: string[];
  children: (data: Data) => ReactNode;
}

function SearchPreviewPopover<Data>(props: SearchPreviewPopoverProps<Data>) {
  const { title, subtitle, onClose, action, load, queryKey, children } = props;
  // `isLoading` is true only while there is nothing cached, so a card that is opened again shows
  // its earlier text at once, and a refetch runs unseen. If that refetch fails, `error` and `data`
  // are both set, and the alert stands above the earlier text.
  const { data, error, isLoading } = useQuery({ queryKey, queryFn: load });
  // The box has `tabIndex={-1}`, so a script can focus it although the Tab key does not stop
  // there. The effect runs once per mount: if only the props change, the focus stays where it is.
  const text = useRef<HTMLDivElement>(null);
  // Escape closes the card only while the focus is in it.
  useEffect(() => text.current?.focus({ preventScroll: true }), []);
  return (
    <CardBesideSidebar label={title} onClose={onClose}>
      <Box
        ref={text}
        tabIndex={-1}
        sx={{ p: 2.5, userSelect: 'text', '&:focus-visible': { outline: 'none' } }}
      >
        <Typography variant="h6" component="h2">
          {title}
        </Typography>
        <Typography variant="body2" color="text.secondary" sx={{ mb: 2 }}>
          {subtitle}
        </Typography>
        {isLoading && <LoadingIndicator />}
        {error && <Alert severity="error">{messageOf(error)}</Alert>}
        {data && children(data)}
      </Box>
      <Divider />
      <Box sx={{ display: 'flex', justifyContent: 'flex-end', p: 1.5 }}>
        <Button variant="contained" onClick={action.run}>
          {action.label}
        </Button>
      </Box>
    </CardBesideSidebar>
  );
}

/**
 * Plain text carries its paragraphs as line breaks, which `pre-wrap` keeps. Very long words are
 * broken, so that they cannot widen the card.
 */
const Text = ({ children }: { children: string }) => (
  <Typography variant="body2" sx={{ whiteSpace: 'pre-wrap', overflowWrap: 'anywhere' }}>
    {children}
  </Typography>
);

/**
 * The title comes from the hit and only the content is loaded, so the heading is there before the
 * text. A title of nothing but spaces is trimmed to an empty string and counts as untitled.
 */
function NoteSearchPreview({ hit, onClose }: PreviewProps<NoteSearchHit>) {
  const text = usePreviewTexts();
  const { setActiveNoteId } = useNovelSidebar();
  return (
    <SearchPreviewPopover
      title={hit.title.trim() || text('untitledNote')}
      subtitle={text('noteSubtitle')}
      onClose={onClose}
      action={{
        label: text('openFullEntry'),
        // Unlike the action of a chat, this one closes the card, because the note then opens
        // through the state of the sidebar on this page.
        run() {
          onClose();
          setActiveNoteId(hit.entityId);
        },
      }}
      queryKey={['notes', 'preview', hit.entityId]}
      load={async () => (await bridge.notes.getOne(hit.entityId)).data}
    >
      {({ content }) => (
        <Text>{docToPlainText(content as EditorDocument | null).trim() || text('emptyNote')}</Text>
      )}
    </SearchPreviewPopover>
  );
}

/**
 * Aliases and tags are left out when there are none, while a missing description gets a
 * placeholder. The list of fields defaults to an empty one, so that an entry that comes without it
 * does not break the `map`.
 */
function LoreSearchPreview({ hit, onClose }: PreviewProps<LoreSearchHit>) {
  const text = usePreviewTexts();
  const { setActiveLoreEntryId } = useNovelSidebar();
  return (
    <SearchPreviewPopover
      title={hit.title.trim() || text('untitledLore')}
      subtitle={text('loreSubtitle')}
      onClose={onClose}
      action={{
        label: text('openFullEntry'),
        run() {
          onClose();
          setActiveLoreEntryId(hit.entityId);
        },
      }}
      queryKey={['loreEntries', 'preview', hit.entityId]}
      load={async () => (await bridge.loreEntries.getOne(hit.entityId)).data}
    >
      {({ aliases, tags, description, loreEntriesToLoreFields = [] }) => (
        <Stack spacing={1.5}>
          {aliases.length > 0 && <Text>{text('aliases', { names: aliases.join(', ') })}</Text>}
          {tags.length > 0 && <Text>{text('tags', { names: tags.join(', ') })}</Text>}
          <Text>{richTextToPlainText(description) || text('noDescription')}</Text>
          {loreEntriesToLoreFields.map((value) => (
            <LoreText key={value.id} value={value} />
          ))}
        </Stack>
      )}
    </SearchPreviewPopover>
  );
}

/**
 * Gives null for a field of another type than `text` and for one that holds only white space, so
 * no heading is left without text below it.
 */
function LoreText({ value: { loreField, content } }: { value: LoreEntryFieldValue }) {
  const text = loreField.type === 'text' ? richTextToPlainText(textIn(content as DetailContent)) : '';
  if (!text.trim()) return null;
  return (
    <div>
      <Typography variant="subtitle2" component="h3">
        {loreField.name}
      </Typography>
      <Text>{text}</Text>
    </div>
  );
}

function ChatSearchPreview({ hit, onClose }: PreviewProps<ChatSearchHit>) {
  // Both ids together identify the hit, as one conversation can have several branches. They go
  // into the query key, the request for the messages and the detached chat alike.
  const { conversationId, branchId } = hit;
  const branchLabel = useBranchLabel();
  const translate = useTexts();
  const notify = useNotify();
  const text = usePreviewTexts();
  // The card stays open here. The `catch` turns a failure into a warning, as nothing else waits
  // for this promise.
  const openDetached = () =>
    bridge.chat
      .openDetached({ conversationId, branchId })
      .catch((error) => notify(messageOf(error), { type: 'warning' }));
  return (
    <SearchPreviewPopover
      title={hit.title.trim() || text('untitledChat')}
      subtitle={branchLabel(hit.branchLabel)}
      onClose={onClose}
      action={{ label: text('openDetached'), run: openDetached }}
      queryKey={['chatMessages', 'preview', conversationId, branchId]}
      load={async () => {
        const { data } = await bridge.chat.listMessages({ conversationId, branchId });
        // Messages of other roles are dropped before the answer is cached. A chat that holds only
        // such messages therefore counts as empty and gets the `noMessages` text.
        return data.filter(({ role }) => role === 'user' || role === 'assistant');
      }}
    >
      {(messages) =>
        messages.length === 0 ? (
          <Text>{text('noMessages')}</Text>
        ) : (
          <Stack spacing={1.5}>
            {messages.map(({ id, role, content }) => (
              <Box key={id} sx={role === 'user' ? ownMessageSx : messageSx}>
                <Typography variant="overline" component="h3" sx={{ lineHeight: 1.6 }}>
                  {chatRoleLabel(role, translate)}
                </Typography>
                <ChatMessageMarkdown content={content} tone={role} />
              </Box>
            ))}
          </Stack>
        )
      }
    </SearchPreviewPopover>
  );
}

const messageSx = { p: 1.5, border: 1, borderColor: 'divider', borderRadius: 2 };
/**
 * Has to come after `messageSx`, which it spreads while the module loads. The components above can
 * use both constants, because they read them only when they render.
 */
const ownMessageSx = { ...messageSx, backgroundColor: 'primary.main', color: 'primary.contrastText' };
