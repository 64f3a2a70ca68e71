import { useEffect } from "react";
import { Notice, useNotice } from "../../controls/Notice.js";

/** Tells that the note can't hold more ink, whenever the number of refusals grows. */
export function DrawingLimitNotice({ refusals }: { refusals: number }) {
  const { notice, showNotice } = useNotice();
  useEffect(() => {
    if (refusals > 0) showNotice("Drawing limit reached.");
  }, [refusals, showNotice]);
  return <Notice text={notice} />;
}
