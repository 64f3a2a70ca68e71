/**
 * Compares two objects once, as long as the first one is asked about with the same other. For objects that are never altered, only
 * replaced. Neither keeps the other in memory: each version is compared with the one before it, and all that there ever were would stay.
 */
export function rememberPairs<Subject extends object, Other extends object, Answer>(
  compare: (subject: Subject, other: Other) => Answer,
): (subject: Subject, other: Other) => Answer {
  const answers = new WeakMap<Subject, { readonly other: WeakRef<Other>; readonly answer: Answer }>();
  return (subject, other) => {
    const known = answers.get(subject);
    if (known?.other.deref() === other) return known.answer;
    const answer = compare(subject, other);
    answers.set(subject, { other: new WeakRef(other), answer });
    return answer;
  };
}
