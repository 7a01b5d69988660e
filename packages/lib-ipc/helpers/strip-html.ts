/** The text without its HTML tags, and without what is no text between them, such as scripts. Pages only. */
export function stripHtml(text: string): string {
  const template = document.createElement('template') // loads and runs nothing
  template.innerHTML = text.replaceAll('&', '&amp;')
  for (const element of template.content.querySelectorAll('script, style, textarea, option')) element.remove()
  const stripped = template.content.textContent
  // What is left may have joined into new tags.
  return stripped === text ? text : stripHtml(stripped)
}
