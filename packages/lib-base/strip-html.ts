/** Removes HTML tags, and the content of non-text elements such as scripts. Pages only. */
export function stripHtml(text: string): string {
  const template = document.createElement('template') // a template loads no resources and runs no scripts
  template.innerHTML = text.replaceAll('&', '&amp;')
  for (const element of template.content.querySelectorAll('script, style, textarea, option')) element.remove()
  const stripped = template.content.textContent
  // The remaining pieces may have formed new tags.
  return stripped === text ? text : stripHtml(stripped)
}
