/** The icons by which a writer knows the editor's own blocks, in their headers and in the menus that make them. */
export { default as LoreIcon } from '@mui/icons-material/AutoStories';
export { default as BeatIcon } from '@mui/icons-material/Movie';
export { default as SectionIcon } from '@mui/icons-material/Segment';
