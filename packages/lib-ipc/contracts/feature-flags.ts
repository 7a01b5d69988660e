import type { Emits } from '@orvelle/lib-base/emitter.ts'
import { defineService, eventFunctions } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'
import type { FeatureFlags } from './types/preferences.ts'

type Setting = { flag: keyof FeatureFlags; value: boolean }

export interface FeatureFlagsService extends Emits<{ 'feature-flag-changed': [setting: Setting] }> {
  setFeatureFlag(setting: Setting): Promise<void>
  getFeatureFlag(flag: keyof FeatureFlags): Promise<boolean>
  getFeatureFlags(): Promise<FeatureFlags>
}

export const featureFlags = defineService<FeatureFlagsService>('feature-flags', {
  setFeatureFlag: 'function',
  getFeatureFlag: 'function',
  getFeatureFlags: 'function',
  ...eventFunctions,
})

export const featureFlagsClient = windowHosted(featureFlags, 'main', { timeoutMs: 30_000 })
