export * from './attributes';
export * from './elements';
export * from './lore';
export * from './outline';
export * from './values';
export * from './well-formed';
