import type { InjectionRequest, LinkedAttachment } from '@orvelle/lib-ipc/contracts/types/chat.ts'
import { sumBy } from 'es-toolkit'
import * as v from 'valibot'

const allowedSchemes = ['http:', 'https:', 'file:', 'data:']
const maxAttachments = 10
const limitsBytes = { preview: 102_400, allPreviews: 512_000, message: 1_048_576 }

function requiredText(name: string, maxLength: number, unit = `${maxLength.toLocaleString('en')} characters`) {
  const missing = `${name} is required and must be a string`
  return v.pipe(v.string(missing), v.nonEmpty(missing), v.maxLength(maxLength, `${name} too long (max ${unit})`))
}

const optionalText = (name: string) => v.optional(v.string(`${name} must be a string`))
const invalidSize = 'size must be a non-negative number'
const schemeOf = (url: unknown) => new URL(String(url)).protocol

const attachment = v.object(
  {
    url: v.pipe(
      requiredText('URL', 2048, '2048 characters'),
      v.url('Invalid URL format'),
      v.check(
        (url) => allowedSchemes.includes(schemeOf(url)),
        ({ input }) => `Protocol "${schemeOf(input)}" not allowed. Allowed: ${allowedSchemes.join(', ')}`,
      ),
    ),
    name: v.optional(v.pipe(v.string('name must be a string'), v.maxLength(255, 'name too long (max 255 characters)'))),
    size: v.optional(v.pipe(v.number(invalidSize), v.minValue(0, invalidSize))),
    type: optionalText('type'),
    previewDataURL: optionalText('previewDataURL'),
    previewURL: optionalText('previewURL'),
  },
  'URL is required and must be a string',
)

/** Throws the first failure, in the words that the calling script gets. */
export function checkInjection(senderName: unknown, message: unknown, attachments?: unknown[]): InjectionRequest {
  const request = {
    senderName: v.parse(requiredText('senderName', 100), senderName),
    message: v.parse(requiredText('message', 50_000), message),
  }
  if (!attachments) return request
  if (attachments.length > maxAttachments) throw new Error(`Too many attachments. Maximum ${maxAttachments} allowed.`)

  const checked = attachments.map((input, index) => checkAttachment(input, index + 1))
  const previewBytes = sumBy(checked, previewSize)
  if (previewBytes > limitsBytes.allPreviews) {
    throw new Error(`Total preview size too large (${previewBytes} bytes). Max ${limitsBytes.allPreviews} bytes.`)
  }
  const texts = checked.flatMap(({ url, name, type, previewURL }) => [url, name, type, previewURL])
  const bytes = previewBytes + 2 * [request.message, ...texts].join('').length
  if (bytes > limitsBytes.message)
    throw new Error(`Message too large (${bytes} bytes). Max ${limitsBytes.message} bytes.`)

  const named = checked.map((each) => ({ ...each, name: each.name || new URL(each.url).pathname.split('/').at(-1) }))
  return { ...request, attachments: named }
}

function checkAttachment(input: unknown, position: number) {
  const result = v.safeParse(attachment, input, { abortEarly: true })
  if (!result.success) {
    const name = v.is(v.object({ name: v.string() }), input) ? input.name : ''
    throw new Error(`Attachment ${position} ("${name || 'unnamed'}"): ${result.issues[0].message}`)
  }
  const bytes = previewSize(result.output)
  if (bytes > limitsBytes.preview) {
    throw new Error(`Attachment ${position} preview too large (${bytes} bytes, max ${limitsBytes.preview})`)
  }
  return result.output
}

function previewSize({ previewDataURL = '' }: LinkedAttachment): number {
  const marker = 'base64,'
  const index = previewDataURL.indexOf(marker)
  return index < 0 ? 2 * previewDataURL.length : 0.75 * (previewDataURL.length - index - marker.length)
}
