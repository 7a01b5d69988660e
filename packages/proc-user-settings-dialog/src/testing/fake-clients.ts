import { vi } from 'vitest'

/** One object fakes every service. Tests set the results that they need. */
export const services = {
  getUserProfile: vi.fn(),
  getLocalAppSettings: vi.fn(),
  updateUserProfile: vi.fn(),
  updateLocalAppSettings: vi.fn(),
  uplodUserImage: vi.fn(),
  getAllAPITokens: vi.fn(),
  requestNewAPIToken: vi.fn(),
  revokeAPIToken: vi.fn(),
  writeClipboardText: vi.fn(),
  sendLogsFromLogFiles: vi.fn(),
  sharingStarted: vi.fn(),
  sharingStopped: vi.fn(),
  setPreferredPointerDevice: vi.fn(),
  hasSettingsPage: vi.fn(),
  showErrorBox: vi.fn(),
  closeDialog: vi.fn(),
}

const client = () => services
export { client as cloud, client as frontend, client as logUpload, client as mainMenu, client as remoteControl }
export { services as app, services as desktop, services as shell }

/** Makes the next call wait until the test resolves it. */
export function holdAnswer(name: keyof typeof services) {
  const answer = Promise.withResolvers<unknown>()
  services[name].mockReturnValueOnce(answer.promise)
  return answer
}

export function resetServices(): void {
  vi.resetAllMocks()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  services.getUserProfile.mockResolvedValue({ uid: 'ann' })
}
