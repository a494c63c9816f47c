/*
 * Lets the writer give a scene its own point of view, made of a type and an optional character.
 * `ScenePovPicker` is controlled and stores nothing: it passes each choice up as a whole new
 * value. `ScenePovDialog` holds that value as a draft and writes it to the scene on saving, or
 * writes null to remove the scene's own setting. Closing the dialog in another way discards the
 * draft.
 */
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
import { useNotify } from 'react-admin';
import { PovType } from '#shared/records/novels';
import type { Scene } from '#shared/records/structure';
import { isSameValue } from '#shared/same-value';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';
import { messageOf } from '../kit/errors';
import { ChoiceButtons } from '../kit/fields/ChoiceButtons';
import { useOpenNovelId } from '../kit/open-novel-id';
import { useLoreByName } from '../novel/lore-of-novel';
import type { StructureScene } from '../novel/novel-structure';
import { useSceneChange } from '../novel/scene-changes';

/** Returns a function that translates a type of point of view. Unknown types stay as they are. */
export function usePovTypeLabel() {
  const translate = useTexts();
  return (type: string) => translate(`novels.pov.types.${type}`, { _: type });
}

/**
 * Without null, which on a scene means that it has no point of view of its own.
 */
type Pov = NonNullable<Scene['pov']>;

interface ScenePovPickerProps {
  value: Partial<Pov>;
  /**
   * Receives the complete value, not just the changed part. Choosing another type keeps the
   * character, and choosing the empty item sets `characterId` to null.
   */
  onChange: (value: Partial<Pov>) => void;
}

/** Lets the writer choose the type of the point of view and its character. */
export function ScenePovPicker({ value, onChange }: ScenePovPickerProps) {
  const text = useTexts('novels.pov');
  const labelOf = usePovTypeLabel();
  const entries = useLoreByName(useOpenNovelId());
  // Stays undefined while the lore loads, which shows the spinner. An empty list is different: the
  // select then appears with the empty item alone.
  const characters = entries?.filter(({ type }) => type === 'character');
  // The id may belong to an entry that is no longer in the list. The select then falls back to '',
  // because Material UI expects a value that matches one of its items. The stored id stays in
  // `value` until the writer picks something.
  const character = characters?.find(({ id }) => id === value.characterId);
  return (
    <>
      <ChoiceButtons
        options={PovType.options}
        labelOf={labelOf}
        value={value.type as PovType | undefined}
        onChange={(type) => onChange({ ...value, type })}
        aria-label={text('povLabel')}
        // The buttons wrap in a narrow column, so they are slim and each has its own border.
        sx={{
          flexWrap: 'wrap',
          gap: 0.5,
          border: 0,
          '& .MuiToggleButtonGroup-grouped': {
            m: 0,
            px: '7px',
            border: 1,
            borderColor: 'divider',
            borderRadius: 1,
          },
        }}
      />
      <Box sx={{ maxWidth: 300, mt: 3 }}>
        {characters ? (
          <TextField
            select
            label={text('characterLabel')}
            helperText={text('characterOptionalHelper_action_command')}
            value={character?.id ?? ''}
            onChange={({ target }) => onChange({ ...value, characterId: target.value || null })}
            slotProps={{ select: { displayEmpty: true } }}
          >
            <MenuItem value="">{text('noCharacterSelected')}</MenuItem>
            {characters.map(({ id, name }) => (
              <MenuItem key={id} value={id}>
                {name || text('untitledCharacter')}
              </MenuItem>
            ))}
          </TextField>
        ) : (
          <CircularProgress size={20} />
        )}
      </Box>
    </>
  );
}

interface ScenePovDialogProps {
  scene: Pick<StructureScene, 'id' | 'pov'>;
  onClose: () => void;
}

/** Sets the point of view of a scene, or returns to that of the novel. */
export function ScenePovDialog({ scene, onClose }: ScenePovDialogProps) {
  const translate = useTexts();
  const text = useTexts('novels.manuscript.scenePovDialog');
  const notify = useNotify();
  const changeScene = useSceneChange(scene.id);
  // Read from the scene on mounting only, so later changes of the scene do not overwrite the
  // draft. It starts as `{}` if the scene has no setting, and saving stays disabled until a type
  // is chosen and the draft differs from the scene. That is why the draft can be cast to `Pov`
  // when it is stored.
  const [chosen, setChosen] = useState<Partial<Pov>>(scene.pov ?? {});

  // Serves both saving and removing; `success` and `failure` are text keys of the dialog.
  const store = async (pov: Scene['pov'], success: string, failure: string) => {
    // Closes before the storing starts, so the writer does not wait for it. The outcome is
    // therefore told by a notification and not in the dialog.
    onClose();
    try {
      // The same `pov` goes to the local change and to the bridge, so that what is shown and what
      // is stored agree.
      await changeScene({ pov }, () => bridge.scenes.update(scene.id, { pov }));
      notify(text(success), { type: 'info' });
    } catch (error) {
      notify(text(failure, { message: messageOf(error) }), { type: 'warning' });
    }
  };
  return (
    <Dialog open onClose={onClose} fullWidth maxWidth="sm">
      <DialogTitle>{text('customizeTitle')}</DialogTitle>
      <DialogContent>
        <DialogContentText sx={{ mb: 2 }}>{text('overrideHelper')}</DialogContentText>
        <ScenePovPicker value={chosen} onChange={setChosen} />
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
          disabled={!chosen.type || isSameValue(chosen, scene.pov)}
          onClick={() => store(chosen as Pov, 'povUpdated', 'updatePovError')}
        >
          {text('saveButton')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
