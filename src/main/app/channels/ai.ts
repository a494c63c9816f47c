import * as channels from '#shared/channels/index';
import type { Router } from '../router';
import type { Services } from '../services';
import { serveGenerations } from '../streams/generations';
import { answerData } from './records';

export function registerAi(router: Router, { orchestrator }: Services): void {
  const { previewPrompt, estimateProseTokens, generateSceneSummary } = channels.ai;
  answerData(router, previewPrompt, (request) => orchestrator.previewPrompt(request));
  answerData(router, estimateProseTokens, (request) => orchestrator.estimateProseTokens(request));
  answerData(router, generateSceneSummary, (request) => orchestrator.generateSceneSummary(request));
  serveGenerations(router, orchestrator);
}
