import { leaveAdaptations } from './leave-adaptations.ts'
import { mediaAdaptations } from './media-adaptations.ts'
import { signallingAdaptations } from './signalling-adaptations.ts'

/** A search-and-replace in the client library's code. */
export interface Edit {
  file: string
  find: string
  replace: string
}

/** Our patches to the published client library, by name. */
export const adaptations: Record<string, Edit[]> = {
  ...signallingAdaptations,
  ...mediaAdaptations,
  ...leaveAdaptations,
}

/** Returns the file's patched code. Throws unless each search string occurs exactly once. */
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
