import { type RenderOptions, type TemplateContext, TemplateEvaluator } from './evaluator';
import type { Program } from './syntax-tree';
import { parseTemplate } from './template-parser';

/** A parsed template, which can be rendered many times. The constructor throws when the text has errors. */
export class Template {
  readonly ast: Program;

  constructor(text: string) {
    this.ast = parseTemplate(text);
  }

  /** Renders a template without asynchronous values; throws if it has any. */
  render(context: TemplateContext, options?: RenderOptions): string {
    return new TemplateEvaluator(options).evaluate(this.ast, context);
  }

  renderAsync(context: TemplateContext, options?: RenderOptions): Promise<string> {
    return new TemplateEvaluator(options).evaluateAsync(this.ast, context);
  }
}
