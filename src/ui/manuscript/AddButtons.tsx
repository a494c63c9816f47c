import Add from '@mui/icons-material/Add';
import { Box, Button, Divider } from '@mui/material';
import { memo, type ReactNode } from 'react';
import { useTexts } from '../i18n/use-texts';
import { beginByTyping } from '../kit/keys/begin-by-typing';
import { Row, useManuscript } from './manuscript-context';

const row = { display: 'flex', justifyContent: 'center', alignItems: 'center', gap: 1, py: 4 };

interface AddButtonProps {
  text: string;
  onClick: () => void;
}

/** A button that adds a part. It has the focus after the writer has named an empty part, so typing presses it too. */
const AddButton = ({ text, onClick }: AddButtonProps) => (
  <Button
    color="inherit"
    startIcon={<Add />}
    onClick={onClick}
    onKeyDown={beginByTyping(onClick)}
    sx={{ color: 'text.secondary' }}
  >
    {text}
  </Button>
);

const AddButtons = ({ children }: { children: ReactNode }) => (
  <Row>
    <Box className="add-buttons" sx={row}>
      {children}
    </Box>
  </Row>
);

function NewSceneButton({ chapterId }: { chapterId: string | undefined }) {
  const text = useTexts('novels.manuscript.structureActionButtons');
  const { onAddScene } = useManuscript().actions;
  return <AddButton text={text('newScene')} onClick={() => onAddScene(chapterId)} />;
}

interface ActAddButtonsProps {
  actId: string | undefined;
  lastChapterId: string | undefined;
}

/** The buttons below an act. They add a scene to its last chapter, or another chapter. */
export const ActAddButtons = memo(function ActAddButtons({ actId, lastChapterId }: ActAddButtonsProps) {
  const text = useTexts('novels.manuscript.structureActionButtons');
  const { viewMode, actions } = useManuscript();
  const offersChapter = ['all', 'act'].includes(viewMode);
  if (viewMode === 'scene') return null;
  return (
    <AddButtons>
      {lastChapterId && <NewSceneButton chapterId={lastChapterId} />}
      {lastChapterId && offersChapter && <Divider orientation="vertical" flexItem variant="middle" />}
      {offersChapter && <AddButton text={text('newChapter')} onClick={() => actions.onAddChapter(actId)} />}
    </AddButtons>
  );
});

/** The button for a new scene in an empty chapter, or in a novel without chapters. */
export const AddSceneButton = (props: { chapterId: string | undefined }) => (
  <AddButtons>
    <NewSceneButton {...props} />
  </AddButtons>
);

export const AddActButton = memo(function AddActButton() {
  const text = useTexts('novels.manuscript.newActButton');
  const { viewMode, actions } = useManuscript();
  if (viewMode !== 'all') return null;
  return (
    <AddButtons>
      <AddButton text={text('newAct')} onClick={actions.onAddAct} />
    </AddButtons>
  );
});
