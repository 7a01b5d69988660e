import { type Runtime, sdkVersion } from '../core/runtime.ts'
import type { InitConfiguration } from './init-configuration.ts'

const longestTag = 200
const forbiddenCharacter = /[^\p{Ll}\p{Lo}0-9_:./-]/u

/** Commas separate the tags of an event. */
export const withoutCommas = (text: string): string => text.replaceAll(',', '_')

export function buildTag(runtime: Runtime, key: string, value?: string): string {
  const tag = value ? `${key}:${value}` : key
  if (tag.length > longestTag || forbiddenCharacter.test(tag)) {
    const details = runtime.moreDetails('getting_started/tagging/#defining-tags')
    runtime.display.warn(`Tag ${tag} doesn't meet tag requirements and will be sanitized. ${details}`)
  }
  return withoutCommas(tag)
}

export function configuredTags(runtime: Runtime, given: InitConfiguration): string[] {
  const { env, service, version, datacenter, variant } = given
  const values = { sdk_version: given.sdkVersion ?? sdkVersion, env, service, version, datacenter, variant }
  return Object.entries(values).flatMap(([key, value]) => (value ? [buildTag(runtime, key, value)] : []))
}
