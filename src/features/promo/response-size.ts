/**
 * About how many bytes a value takes. It adds up lengths: writing a picture of some megabytes as JSON would take half a second.
 * A picture that stands in the value several times counts once.
 */
export function estimateResponseSize(value: unknown): number {
  const pictures = new Set<string>()
  return 2 * lengthOf(value)

  function lengthOf(part: unknown): number {
    if (typeof part === 'string') return 2 + (isKnownPicture(part) ? 0 : part.length)
    if (typeof part !== 'object' || part === null) return String(part).length
    if (Array.isArray(part)) return part.reduce((sum: number, entry) => sum + lengthOf(entry) + 1, 2)
    return Object.entries(part).reduce((sum, [name, member]) => sum + name.length + lengthOf(member) + 4, 2)
  }

  function isKnownPicture(text: string): boolean {
    if (!text.startsWith('data:image/')) return false
    const isKnown = pictures.has(text)
    pictures.add(text)
    return isKnown
  }
}
