export const cardSx = {
  // Keeps the layers inside a card from showing through the next card.
  isolation: 'isolate',
  containerType: 'size',
  display: 'flex',
  flexDirection: 'column',
  gap: 0.5,
  p: 2,
  pointerEvents: 'auto',
  backgroundColor: 'background.paper',
  color: 'text.primary',
  border: 1,
  borderColor: 'divider',
  borderRadius: 2,
  boxShadow: 6,
} as const;
