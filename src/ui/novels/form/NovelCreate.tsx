import AutoStories from '@mui/icons-material/AutoStories';
import { Box, Button, Card } from '@mui/material';
import { CreateBase, Form, SaveButton, useNotify, useTranslate } from 'react-admin';
import { useNavigate } from 'react-router';
import type { Novel } from '#shared/records/novels';
import { bridge } from '../../kit/bridge';
import { forgetEarlyKeys, keepEarlyKeys } from '../../kit/early-keys';
import { enterWhenThere } from '../../kit/enter';
import { messageOf } from '../../kit/errors';
import { useLink } from '../../kit/link';
import { languageOrder } from '../language-choices';
import { novelOpenPath } from '../open-path';
import { PageHeading } from '../PageHeading';
import { NovelForm } from './NovelForm';

/** The page from which a new novel opens at once. */
export function NovelCreate() {
  const translate = useTranslate();
  const notify = useNotify();
  const navigate = useNavigate();
  const open = ({ id, viewPosition }: Novel) => {
    notify('novels.list.novelCreate.novelCreatedNotification', { type: 'success' });
    navigate(novelOpenPath({ novelId: id, viewPosition }));
    enterWhenThere('.scene-text .ProseMirror');
  };
  const stay = (error: unknown) => {
    forgetEarlyKeys();
    notify(messageOf(error), { type: 'error' });
  };
  return (
    <Box onSubmitCapture={keepEarlyKeys} sx={{ maxWidth: 980, mx: 'auto' }}>
      <PageHeading
        title={translate('novels.list.novelCreate.pageTitle', { context: 'action' })}
        description={translate('novels.list.novelCreate.pageDescription', { context: 'novel' })}
      />
      <CreateBase<Novel>
        resource="novels"
        transform={inSomeLanguage}
        mutationOptions={{ onSuccess: open, onError: stay }}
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

/** Whoever is quick with the title has sent the form before it could offer a language. */
async function inSomeLanguage(novel: Partial<Novel>): Promise<Partial<Novel>> {
  if (novel.language) return novel;
  const { data: languages } = await bridge.languages.getList(languageOrder);
  return { ...novel, language: languages[0]?.id };
}

export function NovelCreateToolbar() {
  const translate = useTranslate();
  return (
    <Box sx={{ display: 'flex', justifyContent: 'space-between', mt: 3 }}>
      <Button {...useLink('/novels')} variant="outlined">
        {translate('novels.list.novelCreate.backButton', { context: 'action_command' })}
      </Button>
      <SaveButton
        label={translate('novels.list.createNovel', { context: 'action_command' })}
        icon={<AutoStories />}
        variant="contained"
      />
    </Box>
  );
}
