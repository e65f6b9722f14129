/** Folders that are still to be mended. Nothing is added here. */
const TO_BE_MENDED: string[] = []

/** Spreading a literal into a literal only switches off the compiler's look at misspelt fields. */
export function findSpreads(files: Map<string, string>, excused = TO_BE_MENDED): string[] {
  const faulty = [...files].flatMap(([path, text]) =>
    text.split('\n').flatMap((line, index) => (/\.\.\.\{/.test(line) ? [`${path}:${index + 1}`] : [])),
  )
  return [
    ...faulty
      .filter((place) => !excused.some((folder) => place.startsWith(folder)))
      .map((place) => `An object literal is spread into another one: ${place}`),
    ...excused
      .filter((folder) => !faulty.some((place) => place.startsWith(folder)))
      .map((folder) => `Mended, so take it off the list: ${folder}`),
  ]
}
