/** The clipboard's first picture, named after the present moment. */
export function pastedImage({ clipboardData }: ClipboardEvent): File | undefined {
  const file = [...(clipboardData?.items ?? [])].find(({ type }) => type.startsWith('image/'))?.getAsFile()
  if (!file) return undefined
  const time = new Date().toISOString().replace(/[:.]/g, '-')
  return new File([file], `pasted-image-${time}.${file.type.split('/')[1] || 'png'}`, { type: file.type })
}
