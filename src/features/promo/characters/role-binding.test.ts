/*
 * Checks how a confirmed choice for a role is judged against the production. Most cases vary the
 * revision in the receipt or the selected assets of the workspace and compare the resulting state
 * and need for a refresh.
 */
import { expect, it } from 'vitest'
import { checkRoleBinding } from './role-binding'
import { binding, heroWorkspace, roleUse } from './test-persons'

/**
 * Reverses the keys of the outermost level only, which is why the nested library version is
 * shuffled separately below.
 */
const shuffled = (value: object): object => Object.fromEntries(Object.entries(value).reverse())
const receiptWith = (bindings: object) => ({ receipt: { role_id: 'hero', person_id: 'one', bindings } })

it('knows a choice again in whatever order its record was written', () => {
  const use = roleUse('chosen')
  const written = receiptWith({
    look: shuffled({ ...binding('look', 2), library_version: shuffled(binding('look', 2).library_version) }),
    identity: binding('identity', 2),
  })
  expect(checkRoleBinding(use, heroWorkspace(2))).toEqual({ state: 'current', needsRefresh: false })
  expect(checkRoleBinding(roleUse('chosen', 2, written), heroWorkspace(2)).state).toBe('current')
})

it.each([
  ['the production is behind', 3, heroWorkspace(2), { state: 'behind', needsRefresh: true }],
  ['a newer choice was made', 1, heroWorkspace(2), { state: 'superseded', needsRefresh: false }],
  ['there is no production', 2, null, { state: 'irrelevant', needsRefresh: false }],
  [
    'the choice is not shown yet',
    2,
    heroWorkspace(2, { selected_assets: [] }),
    { state: 'unverified', needsRefresh: true },
  ],
])('tells when %s', (_, revision, workspace, check) => {
  expect(checkRoleBinding(roleUse('chosen', revision), workspace)).toEqual(check)
})

it('says that a newer choice was made even after an uncertain one', () => {
  // The identity is at the same revision but not selected, so it is unverified. The look is at 1
  // while the production is at 2, so it is superseded, and that outweighs the other.
  const bindings = { identity: binding('identity', 2), look: binding('look', 1) }
  const use = roleUse('chosen', 2, receiptWith(bindings))
  expect(checkRoleBinding(use, heroWorkspace(2, { selected_assets: [] })).state).toBe('superseded')
})

it('leaves a choice alone once the role needs something else', () => {
  // The receipt binds the look alone, while the role needs an identity as well, so the two sets of
  // requirements differ.
  const use = roleUse('chosen', 2, receiptWith({ look: binding('look', 2) }))
  expect(checkRoleBinding(use, heroWorkspace(2))).toEqual({ state: 'irrelevant', needsRefresh: false })
})
