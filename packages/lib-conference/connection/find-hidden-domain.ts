import { parse } from 'acorn'

/**
 * Returns the domain of a deployment's recorders and transcribers, if its configuration script names one. The script is
 * untrusted, so it is parsed and never run.
 */
export function findHiddenDomain(script: string): string | undefined {
  const config = parse(script, { ecmaVersion: 2020 })
    .body.filter((statement) => statement.type === 'VariableDeclaration')
    .flatMap(({ declarations }) => declarations)
    .find(({ id }) => id.type === 'Identifier' && id.name === 'config')
  if (!config) throw new Error("Failed to parse config.js - the 'config' variable is missing")
  if (config.init?.type !== 'ObjectExpression') return undefined
  const property = config.init.properties
    .filter((property) => property.type === 'Property')
    .find(({ key, computed }) => !computed && key.type === 'Identifier' && key.name === 'hiddenDomain')
  const value = property?.value
  return value?.type === 'Literal' && typeof value.value === 'string' ? value.value : undefined
}
