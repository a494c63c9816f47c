/*
 * Renders a tree of checkboxes for story parts and calls itself for the children of each part. The
 * selection stays with the caller as a set of scene ids. Each level derives its boxes from that
 * set and passes a new set to onSelect, so a click on one scene also changes the boxes of the
 * parts around it.
 */
import { Box, Checkbox, FormControlLabel } from '@mui/material';
import type { StoryPart } from './story-parts';

interface ScenePickerProps {
  parts: StoryPart[];
  selected: ReadonlySet<string>;
  onSelect: (selected: ReadonlySet<string>) => void;
}

/** Lets the writer select single scenes or whole chapters and acts. */
export function ScenePicker({ parts, selected, onSelect }: ScenePickerProps) {
  return parts.map(({ id, label, sceneIds, parts: children }) => {
    const count = sceneIds.filter((sceneId) => selected.has(sceneId)).length;
    // Without the first check, a part with no scenes would appear checked, because 0 equals 0.
    const isWhole = count > 0 && count === sceneIds.length;
    const toggle = () => {
      // Scenes outside this part stay selected. For a part with scenes a and b and the selection
      // {a, x}, a click gives {x, a, b}, and the next click gives {x}.
      const others = [...selected].filter((sceneId) => !sceneIds.includes(sceneId));
      onSelect(new Set(isWhole ? others : [...others, ...sceneIds]));
    };
    return (
      <Box
        key={id}
        role={children.length ? 'group' : undefined}
        aria-label={children.length ? label : undefined}
      >
        <FormControlLabel
          control={
            <Checkbox
              size="small"
              checked={isWhole}
              indeterminate={count > 0 && !isWhole}
              disabled={sceneIds.length === 0}
              onChange={toggle}
            />
          }
          label={label}
          slotProps={{ typography: { variant: 'body2', sx: { fontWeight: children.length ? 600 : 400 } } }}
        />
        {children.length > 0 && (
          <Box sx={{ pl: 3 }}>
            <ScenePicker parts={children} selected={selected} onSelect={onSelect} />
          </Box>
        )}
      </Box>
    );
  });
}
