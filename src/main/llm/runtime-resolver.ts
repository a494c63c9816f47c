import { defaultModelOf, describeMissingSetting, missingSettingOf } from '#shared/models/settings';
import { mergeModelTraits, resolveModelTraits } from '#shared/models/traits';
import type { ModelConfig, ModelTraits, ProviderConnection, ProviderModel } from '#shared/records/models';
import { logger } from '../storage/logging';
import type { LlmProvidersModel } from './connections';
import { connectionGone, enabledConnections, noModelFor } from './missing-settings';
import type { Access } from './services/client';
import type { ModelAvailabilityModel, ModelOverridesModel } from './stored-models';

const log = logger.child('LLM_SERVICE');

/** The connection and model of a run. */
export interface RuntimeConfig extends Access {
  modelId: string;
  /** The model in the connection's list. */
  modelSummary: ProviderModel | null;
  traits: ModelTraits;
}

/** Chooses the connection and model of a run, and collects the model's traits. */
export class RuntimeResolver {
  /** Traits that runs have detected, by connection and model. What a test has found out is only in the connection. */
  private readonly detectedTraits = new Map<string, ModelTraits>();

  constructor(
    private readonly connections: LlmProvidersModel,
    private readonly overrides: ModelOverridesModel,
    private readonly availability: ModelAvailabilityModel,
  ) {}

  async resolve(selection?: ModelConfig | null): Promise<RuntimeConfig> {
    await this.connections.checkKeys();
    const connections = enabledConnections(this.connections.list());
    const connection = selection?.connectionId
      ? connections.find(({ id }) => id === selection.connectionId)
      : this.firstUsable(connections);
    if (!connection) throw connectionGone();
    const missingSetting = describeMissingSetting(connection);
    if (missingSetting) throw new Error(missingSetting);
    const modelId = selection?.modelId?.trim() || this.defaultModelOf(connection);
    if (!modelId) throw noModelFor(connection);
    const modelSummary = connection.modelsCache?.chat.find(({ id }) => id === modelId) ?? null;
    const { secrets, sealed } = await this.connections.accessTo(connection.id);
    return {
      connection,
      secrets,
      sealed,
      modelId,
      modelSummary,
      traits: this.traitsOf(connection, modelId, modelSummary),
    };
  }

  /** Remembers detected traits, and stores them for the next start. */
  registerDetectedTraits({ connection, modelId, modelSummary }: RuntimeConfig, detected: ModelTraits) {
    const key = `${connection.id}:${modelId}`;
    const detectedBefore = this.detectedTraits.get(key);
    const known = mergeModelTraits(modelSummary?.traits, detectedBefore);
    // Each further piece of the answer reports the same traits again.
    if (JSON.stringify(mergeModelTraits(known, detected)) === JSON.stringify(known)) return;
    this.detectedTraits.set(key, mergeModelTraits(detectedBefore, detected));
    try {
      this.connections.updateModelTraits(connection.id, modelId, detected);
    } catch (error) {
      log.warn('Failed to persist detected model traits.', { error });
    }
  }

  private firstUsable(connections: [ProviderConnection, ...ProviderConnection[]]): ProviderConnection {
    const canRun = (connection: ProviderConnection) =>
      !missingSettingOf(connection) && this.defaultModelOf(connection);
    return connections.find(canRun) ?? connections[0];
  }

  private defaultModelOf(connection: ProviderConnection): string | null {
    const enabledModels = this.availability.list(connection.id).filter(({ enabled }) => enabled);
    return defaultModelOf(
      connection,
      enabledModels.map(({ modelId }) => modelId),
    );
  }

  private traitsOf({ id }: ProviderConnection, modelId: string, model: ProviderModel | null): ModelTraits {
    return resolveModelTraits({
      candidates: [modelId, model?.name],
      capabilities: model?.capabilities,
      runtimeTraits: mergeModelTraits(model?.traits, this.detectedTraits.get(`${id}:${modelId}`)),
      userOverrides: this.overrides.getForModel(id, modelId)?.overrides,
    });
  }
}
