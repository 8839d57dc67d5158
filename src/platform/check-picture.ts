/** Fails when the picture can't be shown. Nothing of it stays in memory. */
export async function checkPicture(path: string): Promise<void> {
  const picture = new Image()
  picture.src = path
  try {
    await picture.decode()
  } finally {
    picture.removeAttribute('src')
  }
}
