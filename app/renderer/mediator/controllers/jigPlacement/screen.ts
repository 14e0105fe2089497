import type { Screen } from '../../Screen.ts';
import { ProductNestMediator } from '../nesting/ProductNestMediator.ts';
import { JigPlacementSettingsMediator } from './JigPlacementSettingsMediator.ts';
import { JigPlacementThumbMediator } from './JigPlacementThumbMediator.ts';

declare module '../../Controllers.ts' {
  interface Controllers {
    jigPlacementMediator: ProductNestMediator;
    jigPlacementSettingsMediator: JigPlacementSettingsMediator;
    jigPlacementThumbMediator: JigPlacementThumbMediator;
  }
}

/** No menu leads here yet. */
export const jigPlacement: Screen = {
  controllers: {
    // After the one of free-form nesting: the first of the two binds the Start button.
    jigPlacementMediator: ProductNestMediator,
    jigPlacementSettingsMediator: JigPlacementSettingsMediator,
    jigPlacementThumbMediator: JigPlacementThumbMediator,
  },
};
