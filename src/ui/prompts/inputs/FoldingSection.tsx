/*
 * Draws a bordered section with a header row and, when it has children, a body that folds under
 * it. The open state lives in this component and starts from `isOpenAtFirst`; the switch is
 * different, since its state stays with the parent and comes back through `toggle.onChange`.
 * Without children the title is plain text instead of a button. Folding unmounts the body, so
 * state that a child keeps in itself is lost; anything that has to survive belongs above this
 * component.
 */
import ExpandMore from '@mui/icons-material/ExpandMore';
import { Box, ButtonBase, Collapse, Switch } from '@mui/material';
import { type ReactNode, useId, useState } from 'react';

interface FoldingSectionProps {
  title: ReactNode;
  /** A switch before the title. */
  toggle?: { label: string; isOn: boolean; onChange: (isOn: boolean) => void };
  /** Controls before the title. A click on them does not fold the section. */
  before?: ReactNode;
  after?: ReactNode;
  isOpenAtFirst?: boolean;
  /** The content of the section. Without it, the section cannot be unfolded. */
  children?: ReactNode;
}

export function FoldingSection({
  title,
  toggle,
  before,
  after,
  isOpenAtFirst = false,
  children,
}: FoldingSectionProps) {
  // Stays undefined until the first click, and until then the section follows `isOpenAtFirst`.
  // With `isOpenAtFirst` true, the first click stores false, and `false ?? true` is false, so the
  // user's choice wins from then on.
  const [chosen, setOpen] = useState<boolean>();
  const isOpen = chosen ?? isOpenAtFirst;
  const id = useId();
  return (
    <Box
      sx={{ border: 1, borderColor: 'divider', borderRadius: 1, mb: 1, backgroundColor: 'background.paper' }}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', minHeight: 48, px: 1, gap: 0.5 }}>
        {before}
        {toggle && (
          <Switch
            size="small"
            checked={toggle.isOn}
            onChange={(_, isOn) => toggle.onChange(isOn)}
            slotProps={{ input: { 'aria-label': toggle.label } }}
          />
        )}
        {children ? (
          <ButtonBase
            aria-expanded={isOpen}
            aria-controls={id}
            onClick={() => setOpen(!isOpen)}
            sx={{ flexGrow: 1, alignSelf: 'stretch', borderRadius: 1, pr: 1 }}
          >
            <Box component="span" sx={heading}>
              {title}
            </Box>
            <ExpandMore sx={{ transform: isOpen ? 'rotate(180deg)' : 'none' }} />
          </ButtonBase>
        ) : (
          <Box sx={{ ...heading, pr: 5 }}>{title}</Box>
        )}
        {after}
      </Box>
      {children && (
        <Collapse in={isOpen} id={id} unmountOnExit>
          <Box sx={{ px: 2, pt: 1, pb: 2 }}>{children}</Box>
        </Collapse>
      )}
    </Box>
  );
}

/**
 * Shared by the button and the plain title. The plain title overrides the right padding with 5
 * units, 40px at the default spacing, which equals the button's 8px, 24px icon and 8px, so both
 * kinds of title wrap at the same width.
 */
const heading = {
  display: 'flex',
  flexGrow: 1,
  flexWrap: 'wrap',
  alignItems: 'center',
  gap: 1,
  px: 1,
  typography: 'body1',
  textAlign: 'left',
} as const;
