/** Its bytes as a "data:" address, which tells its type too. */
export const readBlobAsDataUrl = (blob: Blob): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader()
    const fail = (): void => reject(reader.error ?? new Error('The file could not be read'))
    reader.onload = () => (typeof reader.result === 'string' ? resolve(reader.result) : fail())
    reader.onerror = fail
    reader.readAsDataURL(blob)
  })
