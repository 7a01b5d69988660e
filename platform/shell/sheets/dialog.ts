import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import type { MessageBoxOptions, MessageBoxReturnValue, OpenDialogOptions, OpenDialogReturnValue } from 'electron'
import { notifyDesktop } from '../system/notify-desktop.ts'
import type { AppWindow } from '../windows/all-windows.ts'
import { askUser } from './ask-user.ts'

/** The options, optionally preceded by the parent window. */
type Attached<Options> = [options: Options] | [window: AppWindow | null | undefined, options: Options]

const split = <Options>(given: Attached<Options>): [AppWindow | undefined, Options] =>
  given.length === 1 ? [undefined, given[0]] : [given[0] ?? undefined, given[1]]

type BoxOptions = Omit<MessageBoxOptions, 'icon' | 'textWidth' | 'noLink' | 'normalizeAccessKeys'>
type ChooserOptions = Pick<OpenDialogOptions, 'title' | 'defaultPath' | 'buttonLabel' | 'filters' | 'properties'>

/** Electron's `dialog`. No box blocks the main process. */
export const dialog = {
  async showMessageBox(...given: Attached<BoxOptions>): Promise<MessageBoxReturnValue> {
    const [window, options] = split(given)
    const buttons = options.buttons?.length ? options.buttons : ['OK']
    const cancelId =
      options.cancelId ??
      Math.max(
        0,
        buttons.findIndex((label) => /^(cancel|no)$/i.test(label)),
      )
    const answer = await askUser(
      {
        kind: 'message-box',
        type: options.type ?? 'none',
        title: options.title ?? '',
        message: options.message,
        detail: options.detail ?? '',
        buttons,
        defaultId: options.defaultId ?? 0,
        checkbox: options.checkboxLabel
          ? { label: options.checkboxLabel, isChecked: options.checkboxChecked ?? false }
          : null,
      },
      window,
      options.signal,
    )
    return { response: answer?.button ?? cancelId, checkboxChecked: answer?.isChecked ?? false }
  },

  /**
   * Resolves when the user has dismissed the box. The box waits until the application is ready. If that fails, the
   * desktop shows the error, and it goes to stderr in any case.
   */
  async showErrorBox(title: string, content: string): Promise<void> {
    console.error(`${title}: ${content}`)
    try {
      await dialog.showMessageBox({ type: 'error', title, message: content })
    } catch (error) {
      console.error("The error box can't be shown:", error)
      await notifyDesktop(`Orvelle: ${title}`, content).catch((cause: unknown) =>
        console.error("The desktop can't show the error either:", cause),
      )
    }
  },

  async showOpenDialog(...given: Attached<ChooserOptions>): Promise<OpenDialogReturnValue> {
    const [window, options] = split(given)
    const properties = options.properties ?? ['openFile']
    const choosesFolders = properties.includes('openDirectory')
    const filePaths = await askUser(
      {
        kind: 'file-chooser',
        title: options.title ?? (choosesFolders ? 'Open Folder' : 'Open File'),
        buttonLabel: options.buttonLabel ?? 'Open',
        folder: await folderOf(resolve(options.defaultPath ?? homedir())),
        home: homedir(),
        places: [
          { name: 'Home', path: homedir() },
          ...['Desktop', 'Documents', 'Downloads', 'Pictures']
            .map((name) => ({ name, path: join(homedir(), name) }))
            .filter(({ path }) => existsSync(path)),
          { name: 'Computer', path: '/' },
        ],
        filters: choosesFolders ? [] : (options.filters ?? []),
        choosesFolders,
        isMultiple: properties.includes('multiSelections'),
        showsHidden: properties.includes('showHiddenFiles'),
      },
      window,
    )
    return { canceled: !filePaths, filePaths: filePaths ?? [] }
  },
}

/** The folder itself, or the nearest one above that exists. */
async function folderOf(path: string): Promise<string> {
  const isFolder = await stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  )
  return isFolder || path === '/' ? path : folderOf(dirname(path))
}
