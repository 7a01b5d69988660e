import * as v from 'valibot'
import { RequestError } from './request-error.ts'

export type JsonRecord = Record<string, unknown>

export const isRecord = (value: unknown): value is JsonRecord =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Parses untrusted JSON that must be an object. */
export function parseRecord(text: string): JsonRecord {
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch (error) {
    throw new RequestError('INVALID_ARGUMENT', `Not JSON: ${(error as Error).message}`)
  }
  return recordOf(value, 'the message')
}

export function recordOf(value: unknown, name: string): JsonRecord {
  if (isRecord(value)) return value
  throw new RequestError('INVALID_ARGUMENT', `${name} must be a record`)
}

export function textOf(value: unknown, name: string): string {
  if (typeof value === 'string' && value) return value
  throw new RequestError('INVALID_ARGUMENT', `${name} must be a text`)
}

export function listOf(value: unknown, name: string, longest = 1000): unknown[] {
  if (value === undefined) return []
  if (Array.isArray(value) && value.length <= longest) return value
  throw new RequestError('INVALID_ARGUMENT', `${name} must be a list of at most ${longest}`)
}

export function parseInput<Output>(schema: v.GenericSchema<unknown, Output>, input: unknown): Output {
  const result = v.safeParse(schema, input, { abortEarly: true })
  if (result.success) return result.output
  throw new RequestError('INVALID_ARGUMENT', describeIssue(result.issues[0]))
}

export const describeIssue = (issue: v.BaseIssue<unknown>): string => `${v.getDotPath(issue)}: ${issue.message}`
