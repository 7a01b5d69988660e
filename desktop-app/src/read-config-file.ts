import { readJsonFile } from './read-json-file.ts'

/** Lays a file's fields over their defaults; nothing when there is no such file. Throws when it can't be used. */
export function readConfigFile<Config extends object>(file: string, defaults: Config): Config | undefined {
  const content = readJsonFile(file)
  if (content === undefined) return undefined
  if (typeof content !== 'object' || content === null) throw new Error(`${file} must hold a JSON object`)
  const given = Object.entries(content).filter(([name]) => Object.hasOwn(defaults, name))
  for (const [name, value] of given) {
    const kind = typeof defaults[name as keyof Config]
    if (typeof value !== kind) throw new Error(`"${name}" in ${file} must be a ${kind}`)
  }
  return { ...defaults, ...Object.fromEntries(given) }
}
