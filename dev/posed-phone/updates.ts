import { md5 } from '@noble/hashes/legacy.js'
import { bytesToHex } from '@noble/hashes/utils.js'
import type { UpdateModule } from '@/platform/shell'
import type { Pose } from './pose'

const VERSION_KEY = 'posed-phone.resource-version'
/** What came with the shell. */
const FIRST_VERSION = 139
const NATIVE_VERSION = 100

/** Lays a newer version over the posed shell: after the restart it runs under its own number. */
export function poseUpdates(pose: Pose): UpdateModule {
  let file = new Uint8Array()
  // What is installed meanwhile runs after the next start only.
  const running = Number(localStorage.getItem(VERSION_KEY) ?? FIRST_VERSION)
  return {
    resourceVersionCode: async () => running,
    nativeVersionCode: async () => NATIVE_VERSION,
    async download(url, name, progress) {
      const response = await fetch(url)
      file = new Uint8Array(await response.arrayBuffer())
      progress(file.byteLength, file.byteLength)
      return { status: response.status, path: `/_doc/${name}` }
    },
    describe: async () => ({ size: file.byteLength, md5: bytesToHex(md5(file)) }),
    size: async () => file.byteLength,
    readSlice: async (_path, start, length) => file.slice(start, start + length),
    async remove() {
      file = new Uint8Array()
    },
    async install() {
      const [, version] = /^tavlo (\d+)/.exec(new TextDecoder().decode(file.subarray(0, 40))) ?? []
      if (!version || pose.updates === 'refused') throw new Error('The package was refused')
      localStorage.setItem(VERSION_KEY, version)
    },
    async restart() {
      if (pose.updates === 'no-restart') throw new Error('The app stays open')
      location.reload()
    },
    quit: () => location.assign('about:blank'),
  }
}
