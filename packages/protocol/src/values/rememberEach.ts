/** Works out each object's answer once. For objects that are never altered, only replaced. */
export function rememberEach<Subject extends object, Answer>(
  read: (subject: Subject) => Answer,
): (subject: Subject) => Answer {
  const answers = new WeakMap<Subject, Answer>();
  return (subject) => {
    const known = answers.get(subject);
    if (known !== undefined) return known;
    const answer = read(subject);
    answers.set(subject, answer);
    return answer;
  };
}
