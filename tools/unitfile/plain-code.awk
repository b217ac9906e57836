# Functions that compile-code gives to the scripts beside this one. They take the lines of a file in turn.

# Lines that "#if 0" leaves out are empty, and so are those behind the "#else" of an "#if 1".
function WithoutComments(line) {
    line = CutComments(line)
    return IsLeftOut(line) ? "" : line
}

function CutComments(line,    kept, at) {
    while (line != "") {
        if (inComment) {
            at = index(line, "*/")
            if (!at)
                return kept
            line = substr(line, at + 2)
            inComment = 0
        }
        if (!match(line, /"([^"\\]|\\.)*"|'([^'\\]|\\.)*'|\/\/.*|\/\*/))
            return kept line
        at = substr(line, RSTART, 2)
        kept = kept substr(line, 1, RSTART - 1)
        if (at == "//")
            return kept
        if (at == "/*")
            inComment = 1
        else
            kept = kept substr(line, RSTART, RLENGTH)
        line = substr(line, RSTART + RLENGTH)
    }
    return kept
}

# `ifs` counts the #ifs around the line, and `leftOut` is the number of the one among them that leaves it out. `isOne` tells of each whether it is "#if 1".
function IsLeftOut(line) {
    if (!sub(/^[ \t]*#[ \t]*/, "", line))
        return leftOut
    if (line ~ /^if/) {
        isOne[++ifs] = line ~ /^if[ \t]+1[ \t\r]*$/
        if (!leftOut && line ~ /^if[ \t]+0[ \t\r]*$/)
            leftOut = ifs
    } else if (line ~ /^el/ && isOne[ifs])
        leftOut = leftOut ? leftOut : ifs
    else if (line ~ /^e(l|nd)/ && leftOut == ifs)
        leftOut = 0
    if (line ~ /^end/)
        ifs--
    return 0
}

# Reads where the next line stands, from a line such as # 5 "mine.c" of the compiler. Each other line counts up `number`.
function ReadPlace() {
    if (!/^# [0-9]+ "/)
        return 0
    number = $2
    file = $0
    return gsub(/^[^"]*"|"[^"]*$/, "", file)
}

function WithEmptyTexts(code) {
    gsub(/"([^"\\]|\\.)*"|'([^'\\]|\\.)*'/, "\"\"", code)
    return code
}

function WithoutTexts(line) { return WithEmptyTexts(WithoutComments(line)) }

# Returns a line of a file.
function LineOf(file, number,    count) {
    while (!(file in isKept) && (getline linesOf[file, ++count] < file) > 0) {
    }
    isKept[file]
    close(file)
    return linesOf[file, number]
}
