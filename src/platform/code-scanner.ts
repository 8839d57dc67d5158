import { shellModule } from './shell'

/** Opens the phone's own scanner, which also takes a picture of the album. Closing it fails with "… cancel". */
export async function scanWithSystemScanner(): Promise<string> {
  const scanner = shellModule('codeScanner')
  if (!scanner) throw new Error('There is no scanner')
  return scanner.scan()
}
