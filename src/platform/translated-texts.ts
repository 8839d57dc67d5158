interface Translation {
  text: Text
  /** What the app has written there. */
  words: string
  font: ChildNode
}

/**
 * Translators of browsers take each text out of the page and put a `<font>` in its place. Vue would go on writing into texts that
 * nobody sees: buttons would keep their old words. So each text goes back, emptied, before its `<font>`.
 */
export function keepTranslatedTexts(): () => void {
  const translations = new WeakMap<Node, Translation>()

  function translate(text: Text, font: ChildNode): void {
    const translation = { text, words: text.data, font }
    translations.set(text, translation).set(font, translation)
    text.data = ''
    font.before(text)
  }

  function follow({ text, words, font }: Translation, hasNewWords: boolean): void {
    if (!hasNewWords && text.isConnected && font.isConnected) return text.after(font)
    translations.delete(text)
    translations.delete(font)
    font.remove()
    // The page shows its original again, or the text has gone and may come back.
    if (!hasNewWords) text.data = words
  }

  const observer = new MutationObserver((records) => {
    for (const { type, target, removedNodes, previousSibling } of records) {
      const hasNewWords = type === 'characterData'
      for (const node of hasNewWords ? [target] : removedNodes) {
        const translation = translations.get(node)
        if (translation) follow(translation, hasNewWords)
        else if (node instanceof Text && !node.isConnected) {
          const inItsPlace = previousSibling ? previousSibling.nextSibling : target.firstChild
          const font = [previousSibling as ChildNode | null, inItsPlace].find(
            (other) => other?.nodeName === 'FONT' && !translations.has(other),
          )
          if (font) translate(node, font)
        }
      }
    }
    // Leaves out the changes that were just made here.
    observer.takeRecords()
  })
  observer.observe(document, { subtree: true, childList: true, characterData: true })
  return () => observer.disconnect()
}
