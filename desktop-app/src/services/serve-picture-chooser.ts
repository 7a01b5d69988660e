import { pictureChooser } from '@orvelle/lib-ipc/contracts/picture-chooser.ts'
import { serveWindow } from '@orvelle/lib-ipc/rpc/serve-window.ts'
import { dialog } from '@orvelle/shell/electron.ts'
import type { WindowStep } from '../windows/kinds/window-steps.ts'
import { readPictureFile } from './read-picture-file.ts'

/** Lets this window's page, and no other, ask the user for a profile picture. */
export const servePictureChooser: WindowStep = ({ window }) =>
  serveWindow(window.webContents.ipc, pictureChooser, {
    async choosePicture() {
      const { filePaths } = await dialog.showOpenDialog(window, {
        title: 'Select file for profile picture:',
        buttonLabel: 'Select',
        filters: [{ name: 'Images', extensions: ['jpeg', 'jpg', 'png'] }],
      })
      return filePaths[0] ? readPictureFile(filePaths[0]) : null
    },
  })
