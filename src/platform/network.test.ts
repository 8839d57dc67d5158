/*
 * Checks how network facts are chosen between the browser's `navigator` and the phone's shell
 * module. Each test stubs `navigator` with a plain object, and the first two tables also open a
 * shell with or without a network module. Both globals are put back after each test.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { isDataSaverActive, onNetworkChange, readNetworkType, type NetworkState } from './network'
import type { NetworkModule } from './shell'

afterEach(() => {
  vi.unstubAllGlobals()
  delete window.tavloShell
})

/**
 * An empty object still gives a phone with a network module, on 4g. Only undefined leaves the
 * module out and so leads to the browser's answer.
 */
function openShell(network?: Partial<NetworkModule>): void {
  const module: NetworkModule = { type: async () => '4g', onChange: () => () => undefined, ...network }
  window.tavloShell = { ready: Promise.resolve(), modules: network ? { network: module } : {} }
}
/**
 * Throws at once rather than rejecting, as a synchronous `isDataRestricted` would. Returning
 * `never` lets it stand in for any method.
 */
const fail = (): never => {
  throw new Error('refused')
}

// Either side is enough to save data. A phone that throws, or lacks the method, counts as
// unrestricted.
it.each<[object | undefined, Partial<NetworkModule> | undefined, boolean]>([
  [{ saveData: true, effectiveType: '4g' }, undefined, true],
  [{ effectiveType: '3g' }, undefined, true],
  [{ effectiveType: '4g' }, { isDataRestricted: () => true }, true],
  [undefined, { isDataRestricted: fail }, false],
  [undefined, {}, false],
])('with the connection %o and the phone %o, saves data: %s', (connection, network, expected) => {
  vi.stubGlobal('navigator', { connection })
  openShell(network)
  expect(isDataSaverActive()).toBe(expected)
})

it.each<[string, Partial<NetworkModule> | undefined, boolean, string]>([
  ['a phone', {}, true, '4g'],
  ['a phone that fails', { type: async () => fail() }, true, 'unknown'],
  ['a browser', undefined, true, 'wifi'],
  ['a browser without a network', undefined, false, 'none'],
])('names the network of %s', async (_name, network, onLine, expected) => {
  vi.stubGlobal('navigator', { onLine })
  openShell(network)
  expect(await readNetworkType()).toBe(expected)
})

it('hears of a browser that goes offline, until it stops listening', () => {
  const heard: NetworkState[] = []
  // The listener reads `onLine` and not the name of the event, so this is what makes the type
  // 'none'.
  vi.stubGlobal('navigator', { onLine: false })
  const stop = onNetworkChange((state) => heard.push(state))
  window.dispatchEvent(new Event('offline'))
  stop()
  window.dispatchEvent(new Event('offline'))
  expect(heard).toEqual([{ isConnected: false, type: 'none' }])
})
