import { isFilled } from '@/lib/text-values'

/** A feed entry that can't be used, or a field that breaks one of the rules below, wherever it stands. */
export class FeedItemDecodeError extends Error {}

export type RawRecord = Record<string, unknown>

export const isMissing = (value: unknown): value is null | undefined => value === null || value === undefined
export const isWholeNumber = (value: unknown, least: number): value is number =>
  typeof value === 'number' && Number.isInteger(value) && value >= least

/** Each reads one field and tells its name, or its path, when the value can't be right. */
export function readText(raw: RawRecord, key: string, name = key): string {
  const value = raw[key]
  if (!isFilled(value)) throw new FeedItemDecodeError(`${name} must be a non-empty string`)
  return value
}

export function readPositive(raw: RawRecord, key: string, name = key): number {
  const value = raw[key]
  if (!isWholeNumber(value, 1)) throw new FeedItemDecodeError(`${name} must be a positive integer`)
  return value
}

export function readCount(raw: RawRecord, key: string, name = key): number {
  const value = raw[key]
  if (!isWholeNumber(value, 0)) throw new FeedItemDecodeError(`${name} must be a non-negative integer`)
  return value
}

export function readFlag(raw: RawRecord, key: string, name = key): boolean {
  const value = raw[key]
  if (typeof value !== 'boolean') throw new FeedItemDecodeError(`${name} must be a boolean`)
  return value
}
