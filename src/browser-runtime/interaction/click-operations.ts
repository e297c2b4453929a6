import { installOperations } from '../install-operations.js';
import { type ClickActionOperations, clickActionOperations } from './click-action.js';
import { type ClickGeometryOperations, clickGeometryOperations } from './click-geometry.js';
import { type ClickPipelineOperations, clickPipelineOperations } from './click-pipeline.js';
import { type ElementAccessOperations, elementAccessOperations } from './element-access.js';
import { type ElementLookupOperations, elementLookupOperations } from './element-lookup.js';
import { type HitTestOperations, hitTestOperations } from './hit-tests.js';
import { type ToggleOperations, toggleOperations } from './toggles.js';

export interface ClickOperations
  extends ClickActionOperations,
    ClickGeometryOperations,
    ClickPipelineOperations,
    ElementAccessOperations,
    ElementLookupOperations,
    HitTestOperations,
    ToggleOperations {}

/** The agent's pointer: from the element that it means to what a click has brought about. */
export function installClickOperations(host: { readonly prototype: object }): void {
  installOperations(host, clickActionOperations);
  installOperations(host, clickGeometryOperations);
  installOperations(host, clickPipelineOperations);
  installOperations(host, elementAccessOperations);
  installOperations(host, elementLookupOperations);
  installOperations(host, hitTestOperations);
  installOperations(host, toggleOperations);
}
