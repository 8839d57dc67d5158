import type { ReadOptions } from './request-types'

/** On its way out: the request client waits where it has to. Call `request` instead. */
export const readAfterChange = <Reading>(
  _path: string,
  read: (options: ReadOptions) => Promise<Reading>,
  _knowsOfIt: (reading: Reading) => boolean,
): Promise<Reading> => read({})

/** On its way out. */
export const knowsOfChanges = (_path: string, _answeredAtMs?: number, _isShown?: boolean): boolean => true

/** On its way out. */
export const createLastAnswer = <Answer>(_path: string) => ({
  note: (_answer: Answer): void => undefined,
  isKnown: (_isShown: (answer: Answer) => boolean | undefined): boolean => true,
})
