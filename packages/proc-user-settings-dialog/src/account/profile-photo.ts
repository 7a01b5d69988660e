import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import { shallowRef, toRaw } from 'vue'
import { cloud } from '../clients.ts'

/** Changes the photo of the profile's working copy. The answer to an upload never overrides a later choice. */
export class ProfilePhoto {
  readonly #profile: UserProfile
  readonly #upload = shallowRef<Promise<string>>()

  constructor(profile: UserProfile) {
    this.#profile = profile
  }

  get isUploading(): boolean {
    return this.#upload.value !== undefined
  }

  /** Returns whether the picture became the photo. Does nothing while another upload runs. */
  async upload(dataUrl: string): Promise<boolean> {
    if (this.isUploading) return false
    const upload = cloud().uplodUserImage(toRaw(this.#profile), dataUrl)
    this.#upload.value = upload
    try {
      const address = await upload
      if (this.#upload.value !== upload) return false
      this.#set(address)
      return true
    } finally {
      if (this.#upload.value === upload) this.cancelUpload()
    }
  }

  cancelUpload(): void {
    this.#upload.value = undefined
  }

  remove(): void {
    this.cancelUpload()
    this.#set(null)
  }

  #set(photo: string | null): void {
    Object.assign(this.#profile, { photo, customPhoto: photo !== null })
  }
}
