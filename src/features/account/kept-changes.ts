import * as v from 'valibot'
import { rebaseFields } from '@/lib/rebase-fields'
import { createKeptWords } from './kept-words'

/** Unsaved changes to what the server holds, with what they were changed from. */
export function createKeptChanges<Fields extends object>(field: string, schema: v.GenericSchema<unknown, Fields>) {
  const words = createKeptWords(field, v.object({ form: schema, base: schema }))
  return {
    /** Forgets them once there are none. */
    keep(form: Fields, base: Fields, place?: string): void {
      if (JSON.stringify(form) === JSON.stringify(base)) words.forget(place)
      else words.keep({ form, base }, place)
    },
    forget: words.forget,
    /**
     * What the form is to show. Fields that nobody has touched show what the server has now. `hasOverlap`: one that was changed here
     * was changed elsewhere, too, and its user has to hear so before it is saved.
     */
    takeUp(newest: Fields, place?: string): { values: Fields; hasOverlap: boolean; hasChanges: boolean } {
      const kept = words.read(place)
      if (!kept) return { values: newest, hasOverlap: false, hasChanges: false }
      const { values, hasOverlap } = rebaseFields(kept.form, kept.base, newest)
      const hasChanges = JSON.stringify(values) !== JSON.stringify(newest)
      // They were on their way when the app was closed, and have arrived. Kept on, they would undo a later change from elsewhere.
      if (!hasChanges) words.forget(place)
      return { values, hasOverlap, hasChanges }
    },
  }
}
