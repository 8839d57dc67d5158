import type { Thing } from './casting'

/** A picture that the story itself proposes. What its creator says of it may bring another one. */
export interface Review {
  thing: Thing
  number: number
  answer?: { action: 'accepted' | 'feedback'; atMs: number }
}
