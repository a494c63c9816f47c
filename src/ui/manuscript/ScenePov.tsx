import {
  Box,
  Button,
  CircularProgress,
  Dialog,
  DialogActions,
  DialogContent,
  DialogContentText,
  DialogTitle,
  MenuItem,
  TextField,
} from '@mui/material';
import { useState } from 'react';
import { useNotify, useTranslate } from 'react-admin';
import type { Scene } from '#shared/records/structure';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';
import { messageOf } from '../kit/errors';
import { ChoiceButtons } from '../kit/fields/ChoiceButtons';
import { useLoreByName } from '../novel/lore-of-novel';
import type { StructureScene } from '../novel/novel-structure';
import { useSceneChange } from '../novel/scene-changes';

const povTypes: string[] = [
  'first_person',
  'second_person',
  'third_person',
  'third_person_limited',
  'third_person_omniscient',
];

/** Returns a function that translates a type of point of view. Unknown types stay as they are. */
export function usePovTypeLabel() {
  const translate = useTranslate();
  return (type: string) => translate(`novels.pov.types.${type}`, { _: type });
}

interface PovValue {
  type: string | null;
  characterId: string | null;
}

const toValue = (pov: Scene['pov']): PovValue => ({
  type: pov?.type ?? null,
  characterId: pov?.characterId || null,
});

interface ScenePovPickerProps {
  novelId?: string | null;
  value: PovValue;
  onChange: (value: PovValue) => void;
  disabled?: boolean;
}

/** Lets the writer choose the type of the point of view and its character. */
export function ScenePovPicker({ novelId, value, onChange, disabled = false }: ScenePovPickerProps) {
  const translate = useTranslate();
  const labelOf = usePovTypeLabel();
  return (
    <>
      <ChoiceButtons
        options={povTypes}
        labelOf={labelOf}
        value={value.type}
        onChange={(type) => onChange({ ...value, type })}
        disabled={disabled}
        aria-label={translate('novels.pov.povLabel')}
        // The buttons may wrap, so each has its own border.
        sx={{
          flexWrap: 'wrap',
          gap: 0.5,
          '& .MuiToggleButtonGroup-grouped': { m: 0, border: 1, borderColor: 'divider', borderRadius: 1 },
        }}
      />
      <Box sx={{ maxWidth: 300, mt: 3 }}>
        <CharacterChoice
          novelId={novelId}
          disabled={disabled}
          characterId={value.characterId}
          onChange={(characterId) => onChange({ ...value, characterId })}
        />
      </Box>
    </>
  );
}

interface CharacterChoiceProps {
  novelId?: string | null;
  characterId: string | null;
  onChange: (characterId: string | null) => void;
  disabled: boolean;
}

function CharacterChoice({ novelId, characterId, onChange, disabled }: CharacterChoiceProps) {
  const translate = useTranslate();
  const entries = useLoreByName(novelId);
  if (!entries) return <CircularProgress size={20} />;
  const characters = entries.filter(({ type }) => type === 'character');
  return (
    <TextField
      select
      disabled={disabled}
      label={translate('novels.pov.characterLabel')}
      helperText={translate('novels.pov.characterOptionalHelper_action_command')}
      value={characters.some(({ id }) => id === characterId) ? characterId : ''}
      onChange={(event) => onChange(event.target.value || null)}
      slotProps={{ select: { displayEmpty: true }, inputLabel: { shrink: true } }}
    >
      <MenuItem value="">{translate('novels.pov.noCharacterSelected')}</MenuItem>
      {characters.map(({ id, name }) => (
        <MenuItem key={id} value={id}>
          {name || translate('novels.pov.untitledCharacter')}
        </MenuItem>
      ))}
    </TextField>
  );
}

interface ScenePovDialogProps {
  scene: Pick<StructureScene, 'id' | 'pov'>;
  novelId: string;
  onClose: () => void;
}

/** Sets the point of view of a scene, or returns to that of the novel. */
export function ScenePovDialog({ scene, novelId, onClose }: ScenePovDialogProps) {
  const translate = useTranslate();
  const text = useTexts('novels.manuscript.scenePovDialog');
  const notify = useNotify();
  const changeScene = useSceneChange(scene.id);
  const stored = toValue(scene.pov);
  const [chosen, setChosen] = useState(stored);
  const isChanged = chosen.type !== stored.type || chosen.characterId !== stored.characterId;

  const store = async (pov: Scene['pov'], success: string, failure: string) => {
    onClose();
    try {
      await changeScene({ pov }, () => bridge.scenes.update(scene.id, { pov }));
      notify(text(success), { type: 'info' });
    } catch (error) {
      const message = messageOf(error);
      notify(translate(`novels.manuscript.scenePovDialog.${failure}`, { message }), { type: 'warning' });
    }
  };
  return (
    <Dialog open onClose={onClose} fullWidth maxWidth="sm">
      <DialogTitle>{text('customizeTitle')}</DialogTitle>
      <DialogContent>
        <DialogContentText sx={{ mb: 2 }}>{text('overrideHelper')}</DialogContentText>
        <ScenePovPicker novelId={novelId} value={chosen} onChange={setChosen} />
      </DialogContent>
      <DialogActions>
        {scene.pov ? (
          <Button color="error" onClick={() => store(null, 'povOverrideRemoved', 'deletePovError')}>
            {text('deleteButton')}
          </Button>
        ) : (
          <Button onClick={onClose}>{translate('ra.action.cancel')}</Button>
        )}
        <Button
          variant="contained"
          disabled={!chosen.type || !isChanged}
          onClick={() => store({ ...chosen, type: chosen.type! }, 'povUpdated', 'updatePovError')}
        >
          {text('saveButton')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
