import { leaveAdaptations } from './leave-adaptations.ts'
import { mediaAdaptations } from './media-adaptations.ts'
import { signallingAdaptations } from './signalling-adaptations.ts'

/** One place of the client library's code and what stands there in our build. */
export interface Edit {
  file: string
  find: string
  replace: string
}

/** What our build of the client library has over the published one, by name. */
export const adaptations: Record<string, Edit[]> = {
  ...signallingAdaptations,
  ...mediaAdaptations,
  ...leaveAdaptations,
}

/** The file's code in our build; throws when a place isn't there exactly once. */
export function adaptLibraryFile(file: string, code: string): string {
  for (const [name, edits] of Object.entries(adaptations)) {
    for (const { find, replace } of edits.filter((edit) => edit.file === file)) {
      const parts = code.split(find)
      if (parts.length !== 2) throw new Error(`The adaptation "${name}" fits ${parts.length - 1} times into ${file}`)
      code = parts.join(replace)
    }
  }
  // Logger names, which `setLogLevelById` takes.
  return code.replaceAll('__filename', JSON.stringify(file))
}
