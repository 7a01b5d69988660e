import DOMPurify from 'dompurify'

/** Makes foreign HTML safe to show. Styles and forms go too, as they could hide or imitate the page's own controls. */
export const sanitizeHtml = (html: string): string =>
  DOMPurify.sanitize(html, {
    USE_PROFILES: { html: true },
    FORBID_TAGS: ['style', 'form', 'input', 'button', 'select', 'textarea', 'dialog'],
    FORBID_ATTR: ['style', 'popover'],
  })
