import type { Scope } from '@orvelle/lib-base/scope.ts'
import { files } from '../clients.ts'

/**
 * An address of a saved attachment that lasts as long as the scope. The sender has chosen the file's type and bytes,
 * so the address never names a type that could run scripts in our origin; pictures and sounds are known by content.
 */
export async function savedFileAddress(scope: Scope, path: string): Promise<string> {
  const bytes = await files().read(path)
  if (!bytes) throw new Error('The file is gone')
  const address = URL.createObjectURL(new Blob([bytes], { type: 'application/octet-stream' }))
  scope.add(() => URL.revokeObjectURL(address))
  return address
}
