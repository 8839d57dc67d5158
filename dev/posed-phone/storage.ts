import type { Pose } from './pose'

/** A phone that is full where it matters. */
export function refuseNotes(pose: Pose): void {
  const write = Storage.prototype.setItem
  Storage.prototype.setItem = function setItem(key, text) {
    if (pose.refusedNotes && key.startsWith(pose.refusedNotes)) throw new DOMException('Full', 'QuotaExceededError')
    write.call(this, key, text)
  }
}
