import AutoStories from '@mui/icons-material/AutoStories';
import { Box, Button, Card } from '@mui/material';
import { useRef } from 'react';
import { CreateBase, Form, SaveButton, useNotify } from 'react-admin';
import { useNavigate } from 'react-router';
import type { Novel } from '#shared/records/novels';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { messageOf } from '../../kit/errors';
import { focusFieldWhenReady } from '../../kit/keys/focus-new-field';
import { holdKeys, type Wait } from '../../kit/keys/key-queue';
import { isWriting } from '../../kit/keys/last-place';
import { useLink } from '../../kit/link';
import { useIsStaying } from '../../kit/saving/UnsavedChangesGuard';
import { languageOrder } from '../language-choices';
import { novelOpenPath } from '../open-path';
import { PageHeading } from '../PageHeading';
import { NovelForm } from './NovelForm';

/** The form for a new novel, which opens as soon as it is created. */
export function NovelCreate() {
  const text = useTexts('novels.list.novelCreate');
  const notify = useNotify();
  const navigate = useNavigate();
  const isStaying = useIsStaying();
  const heldKeys = useRef<Wait>(null);
  const open = ({ id, viewPosition }: Novel) => {
    heldKeys.current?.end();
    notify('novels.list.novelCreate.novelCreatedNotification', { type: 'success' });
    // The writer may have gone to another page meanwhile.
    if (!isStaying()) return;
    navigate(novelOpenPath({ novelId: id, viewPosition }));
    focusFieldWhenReady('.scene-text .ProseMirror');
  };
  const showFailure = (error: unknown) => {
    heldKeys.current?.end();
    notify(messageOf(error), { type: 'error' });
  };
  /** Holds the writer's keys for the text of the new novel. If a field is invalid, it gets the focus and the keys. */
  const holdNextKeys = () => {
    (document.activeElement as HTMLElement).blur();
    heldKeys.current = holdKeys('field', isWriting);
  };
  return (
    <Box onSubmitCapture={holdNextKeys} sx={{ width: '100%', maxWidth: 980, mx: 'auto' }}>
      <PageHeading title={text('pageTitle_action')} description={text('pageDescription_novel')} />
      <CreateBase<Novel>
        resource="novels"
        transform={withLanguage}
        mutationOptions={{ onSuccess: open, onError: showFailure }}
      >
        <Form>
          <Card variant="outlined" sx={{ p: { xs: 2, sm: 4 } }}>
            <NovelForm />
          </Card>
          <NovelCreateToolbar />
        </Form>
      </CreateBase>
    </Box>
  );
}

/** Adds the default language. A quick writer may submit the form before the languages are loaded. */
async function withLanguage(novel: Partial<Novel>): Promise<Partial<Novel>> {
  if (novel.language) return novel;
  const { data: languages } = await bridge.languages.getList(languageOrder);
  return { ...novel, language: languages[0]?.id };
}

function NovelCreateToolbar() {
  const text = useTexts('novels.list');
  return (
    <Box sx={{ display: 'flex', justifyContent: 'space-between', mt: 3 }}>
      <Button {...useLink('/novels')} variant="outlined">
        {text('novelCreate.backButton_action_command')}
      </Button>
      <SaveButton label={text('createNovel_action_command')} icon={<AutoStories />} variant="contained" />
    </Box>
  );
}
