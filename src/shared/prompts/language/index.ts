export type { RenderOptions, TemplateContext } from './evaluator';
export { RenderLimits } from './render-limits';
export { Template } from './template';
export {
  type ReadyValue,
  TemplateObject,
  type TemplateRecord,
  type TemplateValue,
  textOf,
} from './values';
