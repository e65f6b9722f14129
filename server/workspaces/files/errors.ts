/*
 * Holds the status and the wording of each refusal and turns errors from the disk into them. Code
 * that finds something wrong itself throws `refusal(code)`. What Node's file functions throw goes
 * through inPageWords, either by way of the route options from tellingDiskErrors or called
 * directly. Both ways end in an AppError that carries the code, and a translated error keeps the
 * original as its cause.
 */
import { AppError, codeOf, messageOf } from '../../base/errors.ts'

/** What the page shows when a file or a folder can't be worked with. */
const REFUSALS = {
  PATH_REQUIRED: [400, 'Path is required'],
  INVALID_PATH: [400, 'Invalid path'],
  PATH_OUTSIDE_PROJECT: [400, 'Path must stay within project directory'],
  PERMISSION_DENIED: [403, 'Permission denied'],
  SYSTEM_FILE: [403, 'This belongs to the system'],
  NAME_TOO_LONG: [400, 'Name is too long'],

  FILE_NOT_FOUND: [404, 'File not found'],
  FILE_OR_FOLDER_NOT_FOUND: [404, 'File or folder not found'],
  SAVE_TARGET_NOT_FOUND: [404, 'File or directory not found'],
  FOLDER_NOT_FOUND: [404, 'Directory not found'],
  ITEM_NOT_FOUND: [404, 'Item not found'],

  NOT_A_FILE: [400, 'Path is not a file'],
  NOT_A_FOLDER: [400, 'Path is not a directory'],
  NOT_A_FILE_OR_FOLDER: [400, 'Path is not a file or directory'],
  FILE_TOO_LARGE_FOR_EDITOR: [413, 'File is too large to be opened as text'],
  FILE_NOT_TEXT: [415, 'File is not UTF-8 text'],
  FILE_NOT_READABLE: [500, 'Error reading file'],
  ARCHIVE_FAILED: [500, 'Error creating archive'],

  CONTENT_REQUIRED: [400, 'Content is required'],
  BASE64_REQUIRED: [400, 'Base64 content is required'],
  FOLDER_IN_PLACE_OF_FILE: [
    400,
    'Cannot delete directory using file delete endpoint. Use directory delete instead.',
  ],
  WORKSPACE_ITSELF: [400, 'Cannot delete the project root directory'],
  WORKSPACE_WITHIN: [
    409,
    'There is another workspace in this folder, perhaps an archived one. Delete it in the list of workspaces; an archived one has to be added there again first.',
  ],
  FOLDER_NOT_EMPTY: [400, 'Directory not empty. Use recursive delete if needed.'],
  FILES_REQUIRED: [400, 'Files array is required'],

  FOLDER_NAME_REQUIRED: [400, 'Directory name is required'],
  FOLDER_OUTSIDE_PROJECT: [400, 'Directory path must be within project directory'],
  FOLDER_EXISTS: [400, 'Directory already exists'],
  PARENT_NOT_A_FOLDER: [400, 'Parent path is not a directory'],

  ITEM_PATH_REQUIRED: [400, 'Item path is required'],
  NEW_NAME_REQUIRED: [400, 'New name is required'],
  INVALID_NEW_NAME: [400, 'Invalid new name'],
  NAME_UNCHANGED: [400, 'Name is unchanged'],
  NAME_TAKEN: [409, 'Target name already exists'],

  NOT_AN_IMAGE: [400, 'Invalid file type. Only image files are allowed.'],
  INVALID_FILE_NAME: [400, 'Invalid file name.'],
  UNEXPECTED_FIELD: [400, 'Unexpected file field'],
  UPLOAD_TOO_LARGE: [400, 'File too large'],
  NO_IMAGES: [400, 'No image files provided'],
  NO_FILES: [400, 'No files provided'],
  FILE_PATHS_INCOMPLETE: [400, 'filePaths must name every uploaded file'],
  IMAGES_NOT_STORED: [500, 'Failed to process images'],
} as const

/**
 * Taken from the keys of the table, so a misspelt code is a type error and a new refusal needs
 * only a new entry.
 */
export type RefusalCode = keyof typeof REFUSALS

export function refusal(code: RefusalCode, cause?: unknown): AppError {
  const [statusCode, message] = REFUSALS[code]
  return new AppError(code, message, { statusCode, cause })
}

/**
 * What the file system refuses is told in the words given for it, and anything else, a full disk for instance, in its
 * own.
 */
export function inPageWords(error: unknown, words: Readonly<Record<string, RefusalCode>>): unknown {
  // Later entries win. With only ENOENT given as ITEM_NOT_FOUND, a path like a.txt/b, which fails
  // with ENOTDIR, is told as ITEM_NOT_FOUND too. A route that gives its own word for ENOTDIR
  // overrides that, and without ENOENT the spread adds nothing.
  const known: Readonly<Record<string, RefusalCode>> = {
    EACCES: 'PERMISSION_DENIED',
    EPERM: 'PERMISSION_DENIED',
    EROFS: 'PERMISSION_DENIED',
    ENAMETOOLONG: 'NAME_TOO_LONG',
    // A file where the path has a folder: there can be nothing below it.
    ...(words.ENOENT && { ENOTDIR: words.ENOENT }),
    ...words,
  }
  const code = codeOf(error)
  // An AppError has a code as well, but its words were already chosen by whoever threw it, so it
  // passes unchanged.
  if (error instanceof AppError || code === undefined) return error
  if (known[code]) return refusal(known[code], error)
  // A full disk, ENOSPC, keeps its own code and message. An error that has a code but no numeric
  // errno didn't come from the system and is passed on as it is.
  return isSystemError(error) ? new AppError(code, messageOf(error), { cause: error }) : error
}

/** The options of a route that works on the disk. */
export const tellingDiskErrors = (words: Readonly<Record<string, RefusalCode>>) => ({
  // Throws instead of answering, so Fastify hands the translated error to the next error handler
  // outside the route, which writes the reply.
  errorHandler(error: unknown): never {
    throw inPageWords(error, words)
  },
})

/**
 * Errors from system calls carry a numeric errno, while Node's own argument errors have only a
 * code. The value must not be null or undefined, as reading the property would throw.
 */
export function isSystemError(error: unknown): boolean {
  return typeof (error as NodeJS.ErrnoException).errno === 'number'
}
