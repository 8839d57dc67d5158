import { shellModule } from './shell'

/**
 * Lets the user pick one file, of any kind or with one of the given endings, and gives its local path. Closing it without a
 * choice fails with "… cancel". Undefined where there is no such picker.
 */
export function anyFileChooser(): ((extensions?: readonly string[]) => Promise<string>) | undefined {
  return __PHONE__ ? shellModule('documents')?.choose : chooseAnyFileInBrowser
}

export async function chooseAnyFileInBrowser(extensions: readonly string[] = []): Promise<string> {
  const [file] = await openFileInput({ accept: extensions.join() })
  return file ? pathOfFile(file) : ''
}

export async function openFileInput(wanted: {
  accept?: string
  multiple?: boolean
  capture?: string
}): Promise<File[]> {
  const { capture, ...properties } = wanted
  const input = Object.assign(document.createElement('input'), { type: 'file', hidden: true, ...properties })
  if (capture) input.setAttribute('capture', capture)
  // Outside the document it could be cleared away while the camera is open, and nobody would hear of the file.
  document.body.append(input)
  try {
    await new Promise((resolve, reject) => {
      input.addEventListener('change', resolve)
      input.addEventListener('cancel', () => reject(new Error('chooseImage:fail cancel')))
      input.click()
    })
    return Array.from(input.files ?? [])
  } finally {
    input.remove()
  }
}

/** A "blob:" address says nothing of its file, but uploads need the name; what follows the "#" changes no content. */
export const pathOfFile = (file: File): string => `${URL.createObjectURL(file)}#/${file.name}`
