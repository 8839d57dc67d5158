/*
 * Checks that the stage is null before begin, 'preparing' while no use is known for the key, and
 * null again once a failure is reported.
 */
import { expect, it } from 'vitest'
import { createFormGeneration } from './form-generation'
import { createPersonUses } from './person-uses'

it('says how far it is only while something is drawn for the form', () => {
  const context = { formOpen: () => true, generationStarted: () => undefined, generationFinished: () => undefined }
  const generation = createFormGeneration(context, createPersonUses())
  expect(generation.stage.value).toBeNull()
  generation.begin('drawing', true)
  expect(generation.stage.value).toBe('preparing')
  generation.report('drawing', 'failed')
  expect(generation.stage.value).toBeNull()
})
