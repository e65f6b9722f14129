/*
 * Puts together what is needed to work with the files of workspaces. Each call of `createFiles`
 * makes one set of helpers; some of their methods are handed out directly, and the same set goes
 * to the routes, so both work on the same file trees and identities. The routes come into being
 * only when `routes` is registered with Fastify; reading, saving, arranging, deleting and
 * uploading each bring a plugin of their own.
 */
import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../base/environment.ts'
import type { AppError } from '../../base/errors.ts'
import { answerErrors } from '../../base/http/errorAnswers.ts'
import { type ArrangeNeeds, createArrangeRoutes } from './arrangeRoutes.ts'
import { createDeletionRoutes, type DeletionNeeds } from './deletionRoutes.ts'
import { createFileIdentities, type FileIdentities, type FileIdentitiesNeeds } from './fileIdentities.ts'
import { createFindItem, createFindReadable } from './findItem.ts'
import {
  type ChangeProtected,
  createAutoSnapshots,
  createChangeProtected,
  createSecureItems,
  type ProtectionPointNeeds,
} from './protectionPoints.ts'
import { createReadRoutes, type ReadRoutesNeeds } from './readRoutes.ts'
import { createSaveRoutes } from './saveRoutes.ts'
import { createFileTreeScans, type FileTreeScans } from './tree/fileTreeScans.ts'
import { createUploadRoutes } from './uploads/uploadRoutes.ts'

export type FilesNeeds = ArrangeNeeds &
  DeletionNeeds &
  ReadRoutesNeeds &
  FileIdentitiesNeeds &
  ProtectionPointNeeds

/** The files of the workspaces, as people see and change them in the file panel and the editors. */
export interface Files
  extends Pick<FileIdentities, 'trackEditedFile' | 'trackDeletedItems' | 'reconcileFilesAfterRestore'>,
    Pick<FileTreeScans, 'clearProjectFileCache'> {
  /** For whoever replaces what people have written, as the editors do. */
  changeProtected: ChangeProtected
  routes: FastifyPluginAsync
}

export function createFiles(env: Environment, needs: FilesNeeds): Files {
  const findItem = createFindItem(needs)
  const createAutoSnapshot = createAutoSnapshots(env, needs)
  const identities = createFileIdentities(env, needs)
  const trees = createFileTreeScans(env)
  const changeProtected = createChangeProtected(createAutoSnapshot)
  const secureItems = createSecureItems(env, needs)
  const parts = { findItem, createAutoSnapshot, changeProtected, secureItems, ...identities, ...trees }

  return {
    trackEditedFile: identities.trackEditedFile,
    trackDeletedItems: identities.trackDeletedItems,
    reconcileFilesAfterRestore: identities.reconcileFilesAfterRestore,
    clearProjectFileCache: trees.clearProjectFileCache,
    changeProtected,

    async routes(app) {
      answerErrors(app, 'plain', env.log)
      // A scope of its own: the error handler set here holds for the routes registered inside it,
      // and what it throws goes on to the handler of the enclosing scope.
      await app.register(async (files) => {
        files.setErrorHandler((error, request) => {
          // The page is told what could not be done, and the log why.
          const { statusCode, cause } = error as AppError
          // An error without a status code fails the comparison, so it isn't logged here but only
          // passed on.
          if (statusCode >= 500 && cause) env.log.error(`${request.method} ${request.url} failed:`, cause)
          throw error
        })
        const findReadable = createFindReadable(env, findItem)
        // Only reading gets the finder that checks where links lead. It has to stand after
        // `...parts`, whose own `findItem` would otherwise win.
        await files.register(createReadRoutes(env, needs, { ...parts, findItem: findReadable }))
        await files.register(createSaveRoutes(env, parts))
        await files.register(createArrangeRoutes(needs, parts))
        await files.register(createDeletionRoutes(needs, parts))
        await files.register(createUploadRoutes(env, needs, parts))
      })
    },
  }
}
