import type { WindowPlan } from './window-plan.ts'

/** The two hidden windows, which only the main process creates. */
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
