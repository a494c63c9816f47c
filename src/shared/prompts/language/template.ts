import { type RenderOptions, type TemplateContext, TemplateEvaluator } from './evaluator';
import type { Program } from './syntax-tree';
import { parseTemplate } from './template-parser';

/** A text with tags, read once and rendered as often as needed. One that cannot be read says why. */
export class Template {
  readonly ast: Program;

  constructor(text: string) {
    this.ast = parseTemplate(text);
  }

  /** For a context that holds nothing to be waited for. */
  render(context: TemplateContext, options?: RenderOptions): string {
    return new TemplateEvaluator(options).evaluate(this.ast, context);
  }

  renderAsync(context: TemplateContext, options?: RenderOptions): Promise<string> {
    return new TemplateEvaluator(options).evaluateAsync(this.ast, context);
  }
}
