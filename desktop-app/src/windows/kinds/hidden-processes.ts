import type { WindowPlan } from './window-plan.ts'

/** The two windows that nobody sees; the main process makes them for itself. */
export const hiddenProcesses = {
  'background-renderer': hiddenProcess('background-renderer'),
  'remote-control-process': hiddenProcess('remote-control'),
}

function hiddenProcess(page: string): WindowPlan {
  return {
    page,
    options: [],
    settings: () => ({
      show: false,
      frame: false,
      maximizable: false,
      webPreferences: { backgroundThrottling: false },
    }),
  }
}
