/** The packed archive of the desktop application, into which only the application's own executable can look. */
const insideArchive = /([\\/][^\\/]+\.asar)(?=[\\/])/

/** Where a file of the program lies that others have to read: in the folder beside the archive, if it is packed. */
export const resolveUnpackedResourcePath = (path: string) => path.replace(insideArchive, '$1.unpacked')
