import { openLogFiles } from '@orvelle/lib-ipc/logging/open-log-files.ts'
import { connectMainProcess } from '@orvelle/lib-ipc/rpc/connect-main-process.ts'
import { ipcMain, webContents } from '@orvelle/shell/electron.ts'
import { endAfterStartFailure } from './start-failure.ts'
import { startMainProcess } from './start-main-process.ts'

openLogFiles(ipcMain)
connectMainProcess({ ipcMain, webContents })
startMainProcess().catch(endAfterStartFailure)
