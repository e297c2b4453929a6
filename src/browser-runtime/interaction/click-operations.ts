/*
 * Puts the families of pointer methods together on one host class. The interface joins their
 * types, and the install function copies their members onto the prototype at run time; neither
 * does the other's work, so a new family has to be added to both. The families call each other
 * through "this", which is why the host needs the whole set before its methods are used.
 */
import { installOperations } from '../install-operations.js';
import { type ClickActionOperations, clickActionOperations } from './click-action.js';
import { type ClickGeometryOperations, clickGeometryOperations } from './click-geometry.js';
import { type ClickPipelineOperations, clickPipelineOperations } from './click-pipeline.js';
import { type CoordinateClickOperations, coordinateClickOperations } from './coordinate-click.js';
import { type CoordinateOperations, coordinateOperations } from './coordinates.js';
import { type DesktopDialogOperations, desktopDialogOperations } from './desktop-dialogs.js';
import { type DragOperations, dragOperations } from './drag.js';
import { type ElementAccessOperations, elementAccessOperations } from './element-access.js';
import { type ElementClipOperations, elementClipOperations } from './element-clip.js';
import { type ElementLookupOperations, elementLookupOperations } from './element-lookup.js';
import { type HitTestOperations, hitTestOperations } from './hit-tests.js';
import { type PictureOperations, pictureOperations } from './pictures.js';
import { type PointerActionOperations, pointerActionOperations } from './pointer-actions.js';
import { type ToggleOperations, toggleOperations } from './toggles.js';
import { type VisualEvidenceOperations, visualEvidenceOperations } from './visual-evidence.js';

/**
 * Adds no member of its own. Families that declare the same name with incompatible types fail to
 * compile here, but a name repeated with the same type passes unnoticed.
 */
export interface ClickOperations
  extends ClickActionOperations,
    ClickGeometryOperations,
    ClickPipelineOperations,
    CoordinateClickOperations,
    CoordinateOperations,
    DragOperations,
    ElementAccessOperations,
    ElementClipOperations,
    ElementLookupOperations,
    HitTestOperations,
    PictureOperations,
    PointerActionOperations,
    DesktopDialogOperations,
    ToggleOperations,
    VisualEvidenceOperations {}

/** The agent's pointer: from the element that it means to what a click has brought about, and what it gets to see. */
export function installClickOperations(host: { readonly prototype: object }): void {
  // Each call redefines properties on the prototype, so where a name occurs twice the later family
  // wins, and a method of that name in the host class itself is replaced too.
  installOperations(host, clickActionOperations);
  // Copying runs none of the methods, so this family can come before the ones it relies on:
  // _resolveClickGeometry calls _hitTestBackendNode, which its own family doesn't define, and
  // finds it only when it is called.
  installOperations(host, clickGeometryOperations);
  installOperations(host, clickPipelineOperations);
  installOperations(host, coordinateClickOperations);
  installOperations(host, coordinateOperations);
  installOperations(host, dragOperations);
  installOperations(host, elementAccessOperations);
  installOperations(host, elementClipOperations);
  installOperations(host, elementLookupOperations);
  installOperations(host, hitTestOperations);
  installOperations(host, pictureOperations);
  installOperations(host, pointerActionOperations);
  installOperations(host, desktopDialogOperations);
  installOperations(host, toggleOperations);
  installOperations(host, visualEvidenceOperations);
}
