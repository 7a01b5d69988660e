import { Scope } from '@orvelle/lib-base/scope.ts'
import { defineStore } from 'pinia'
import { markRaw } from 'vue'

/** The user's stay in the call. Its scope ends permanently when a leave or an interruption begins. */
export const useStay = defineStore('stay', { state: () => ({ scope: markRaw(new Scope()) }) })
