import { call, service } from '../rpc/service-descriptor.ts'

/** Served to the settings dialog alone. The page never names a path, so it can read only what the user chooses. */
export const pictureChooser = service('picture-chooser', {
  /** The chosen file's content, which is empty if the file is unreadable or too large; null if the user cancels. */
  choosePicture: call<() => Promise<Uint8Array<ArrayBuffer> | null>>(),
})
