/*
 * Checks who is told when the group of listeners changes during a `tell`, and that nobody is after
 * `clear`. Each `splice(0)` empties `heard`, so the next expectation sees only the news told
 * since.
 */
import { expect, it } from 'vitest'
import { createListeners } from './listeners'

it('tells those who listened when the news came, also when one of them brings or sends away others', () => {
  const listeners = createListeners<[name: string, count: number]>()
  const heard: string[] = []
  const listen = (who: string) => listeners.add((name, count) => void heard.push(`${who}: ${name} ${count}`))
  // Runs at the first `tell`, when `leaveFirst` is already assigned; "late" joins then, but misses
  // "rain".
  const leaveFirst = listeners.add(() => {
    leaveFirst()
    listen('late')
  })
  const leaveSecond = listen('early')
  listeners.tell('rain', 1)
  expect(heard.splice(0)).toEqual(['early: rain 1'])
  leaveSecond()
  listeners.tell('snow', 2)
  expect(heard.splice(0)).toEqual(['late: snow 2'])
  listeners.clear()
  listeners.tell('wind', 3)
  expect(heard).toEqual([])
})
