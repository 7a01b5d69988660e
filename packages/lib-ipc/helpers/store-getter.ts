interface Page {
  config: { globalProperties: object }
}

/** A Vue plugin that lets every component of the page read a store under the given name, such as `$settings`. */
export const storeGetter = (name: string, store: unknown) => ({
  install: ({ config }: Page) => void Object.defineProperty(config.globalProperties, name, { value: store }),
})
