import Add from '@mui/icons-material/Add';
import { Box, Button, Divider } from '@mui/material';
import { memo } from 'react';
import { useTranslate } from 'react-admin';
import type { StructureMode } from '#shared/records/novels';
import { beginByTyping } from '../kit/keys/begin-by-typing';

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

function NewSceneButton(button: Omit<AddButtonProps, 'text'>) {
  const translate = useTranslate();
  return <AddButton text={translate('novels.manuscript.structureActionButtons.newScene')} {...button} />;
}

interface ActAddButtonsProps {
  actId: string;
  lastChapterId: string | undefined;
  viewMode: string;
  structureMode: StructureMode;
  onAddScene: (chapterId: string) => void;
  onAddChapter: (actId: string) => void;
}

/** The buttons below an act. They add a scene to its last chapter, or another chapter. */
export const ActAddButtons = memo(function ActAddButtons(props: ActAddButtonsProps) {
  const { actId, lastChapterId, viewMode, structureMode, onAddScene, onAddChapter } = props;
  const translate = useTranslate();
  const offersChapter = structureMode !== 'scenes_only' && ['all', 'act'].includes(viewMode);
  if (viewMode === 'scene') return null;
  return (
    <Box className="add-buttons" sx={row}>
      {lastChapterId && <NewSceneButton onClick={() => onAddScene(lastChapterId)} />}
      {lastChapterId && offersChapter && <Divider orientation="vertical" flexItem variant="middle" />}
      {offersChapter && (
        <AddButton
          text={translate('novels.manuscript.structureActionButtons.newChapter')}
          onClick={() => onAddChapter(actId)}
        />
      )}
    </Box>
  );
});

interface AddSceneButtonProps {
  chapterId: string | undefined;
  onAddScene: (chapterId?: string) => void;
}

/** The button for a new scene in an empty chapter, or in a novel without chapters. */
export const AddSceneButton = ({ chapterId, onAddScene }: AddSceneButtonProps) => (
  <Box className="add-buttons" sx={row}>
    <NewSceneButton onClick={() => onAddScene(chapterId)} />
  </Box>
);

interface AddActButtonProps {
  viewMode: string;
  onAddAct: () => void;
}

export const AddActButton = memo(function AddActButton({ viewMode, onAddAct }: AddActButtonProps) {
  const translate = useTranslate();
  if (viewMode !== 'all') return null;
  return (
    <Box className="add-buttons" sx={row}>
      <AddButton text={translate('novels.manuscript.newActButton.newAct')} onClick={onAddAct} />
    </Box>
  );
});
